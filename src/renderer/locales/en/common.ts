import type korean from '../ko/common.ts';

const common: typeof korean = {
  actions: {
    cancel: 'Cancel',
    close: 'Close',
    confirm: 'OK',
    retry: 'Try again',
    clear: 'Clear',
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
