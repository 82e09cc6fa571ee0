import type { korean } from './ko.ts';

export const english: typeof korean = {
  cancel: 'Cancel',
  ok: 'OK',
  startup: {
    title: 'Tarvex board could not start',
    message: 'The app could not start.',
    code: 'If you contact support, please quote: ',
    unknown: 'If this happens again, download and install the app again.',
    diskFull: 'The disk is full. Free up some space, then start the app again.',
    notWritable:
      'The app cannot write to its data folder. Check the permissions of the folder and the state of the disk.',
    browserMissing:
      'The app needs Chromium, Google Chrome or Microsoft Edge. Install one of them, then start the app again.',
    browserIsSnap:
      'Chromium from the Snap Store cannot read the files of the app. Install Google Chrome or Microsoft Edge, then start the app again.',
    browserFailed:
      'The browser that shows the windows did not start. Update or reinstall it, then start the app again.',
    displayMissing: 'There is no graphical desktop to open windows on. Sign in to one, then start the app again.',
    notResponding: 'The app is already running but does not respond. End it in the task manager, then start it again.',
    stillQuitting:
      'The app is still closing. Close its open messages, if there are any, and start it again in a moment.',
  },
  frozen: {
    message: 'The app is already running but does not respond.',
    detail: 'It may respond again if you wait. If you force it to quit, changes since the last save can be lost.',
    forceQuit: 'Force quit and restart',
  },
  database: {
    damaged: 'The data stored on this computer is damaged and cannot be opened',
    missing: 'The file with the data stored on this computer is missing',
    shared: 'Your projects, boards and AI history are safe on the server. Only your own library list is kept here.',
    copy: (time) =>
      `Start from the copy: your library goes back to ${time}. Items that you added later will be missing.`,
    empty: 'Start empty: your library starts with no items.',
    kept: (folder) => `The damaged file is not deleted. You will find it here: ${folder}`,
    buttons: { copy: 'Start from the copy', empty: 'Start empty', quit: 'Quit' },
  },
  signInLink: {
    signIn: { question: (email) => `Sign in as ${email || 'another user'}?`, answer: 'Sign in' },
    password: { question: (email) => `Change the password of ${email}?`, answer: 'Change password' },
    leavesWork:
      'You’re using another account, and its work is still open. It will be closed, and unsaved work may be lost.',
    warning: 'This link wasn’t requested on this computer. If this isn’t your account, cancel.',
  },
  uploads: {
    message: (count) => `${count} ${count === 1 ? 'file is' : 'files are'} still uploading.`,
    detail: 'Closing pauses them. They continue the next time you open the app.',
    buttons: ['Keep uploading', 'Close'],
  },
  libraryDownloads: {
    message: (count) => `${count} ${count === 1 ? 'file is' : 'files are'} still downloading.`,
    detail: 'If you close now, you have to download them again.',
    buttons: ['Keep downloading', 'Close anyway'],
  },
  libraryFiles: {
    message: 'Files are still being added to your library.',
    detail: 'If you close now, the remaining files will not be added.',
    buttons: ['Keep adding', 'Close anyway'],
  },
  vrBuilder: {
    unsaved: {
      title: 'VR Builder',
      message: 'Your last edits are not saved yet.',
      detail: 'The window stays open. Check whether the tour is saved, then close it again.',
      buttons: ['OK'],
    },
    files: (count) => `${count} ${count === 1 ? 'file is' : 'files are'} still being added to the tour.`,
    exporting: 'A tour is still being exported or restored.',
    publishing: 'A tour is still being published.',
    unfinished: {
      title: 'VR Builder',
      detail: 'If you close the window now, what is not finished will be canceled.',
      buttons: ['Keep open', 'Close'],
    },
  },
  office: {
    uploaded: 'What you saved in the open document windows was uploaded to the project.',
    kept: 'Not everything you saved in the open document windows could be uploaded. The rest is kept on this computer.',
    signedOut: 'Open documents are not saved to the project after you sign out.',
    signedOutDetail: 'What you save in their windows stays in this folder.',
    detail: 'Anything saved in those windows after the app closes is not uploaded and stays only in this folder.',
    filters: { document: 'Word and Hangul documents', sheet: 'Excel, CSV and ODS files', slides: 'PowerPoint files' },
  },
  downloads: { chooseOther: 'Couldn’t save the file there. Choose another name or folder.' },
  sketchUpPlugin: {
    save: 'Save the tarvexbrd SketchUp plugin',
    missing: (path) => `The plugin file is missing: ${path}`,
  },
};
