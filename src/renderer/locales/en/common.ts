import type korean from '../ko/common.ts';

const common: typeof korean = {
  actions: {
    cancel: 'Cancel',
    close: 'Close',
    confirm: 'OK',
    retry: 'Try again',
    clear: 'Clear',
  },
  pages: {
    home: 'Home',
    account: 'Account settings',
    backHome: 'Back to home',
    unknown: 'There is no such screen.',
  },
  broken: {
    title: 'Something went wrong on this screen',
    detail: 'Everything else is as you left it. You can open this screen again.',
  },
  topBar: {
    goHome: 'Go home',
    tabs: 'Open boards',
    closeTab: 'Close {{title}}',
    account: 'Account',
  },
  search: {
    label: 'Search',
    pages: 'Screens',
    nothing: 'Nothing found.',
  },
  account: {
    theme: 'Appearance',
    themes: { system: 'Same as the system', dark: 'Dark', light: 'Light' },
    language: 'Language',
    systemLanguage: 'Same as the system',
    licences: 'Open source licences',
    licencesFailed: 'The licence file could not be opened.',
    signOut: 'Sign out',
    signOutFailed: 'You are still signed in.',
    sharedProjects: { members: 'Other people work in it, too.' },
  },
  closing: 'Saving and closing…',
  session: {
    unavailable: 'Your sign-in could not be checked.',
  },
  update: {
    ready: 'Version {{version}} is ready',
    readyDetail: 'Restart to use it now, or it will be installed when you quit.',
    restart: 'Restart',
    busy: 'Some work is still being saved. Try again when it is done, or it will be installed when you quit.',
    unavailable: 'A restart is not possible right now. It will be installed when you quit.',
  },
  window: {
    noBridge: 'This page opens inside the Tarvexbrd program.',
    unknown: 'This window cannot be opened yet.',
  },
  emptyHome: {
    title: 'Your studio is being set up',
    detail: 'Projects and boards will have their place here.',
  },
  fields: {
    showPassword: 'Show password',
    hidePassword: 'Hide password',
  },
  list: {
    loading: 'Loading',
    failed: 'The list could not be loaded.',
  },
};

export default common;
