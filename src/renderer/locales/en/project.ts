import type korean from '../ko/project.ts';

const project: typeof korean = {
  boards: {
    title: 'Boards',
    create: 'New board',
    newName: 'Board {{number}}',
    renameProject: 'Rename project',
    choose: 'Boards of this project',
    full: 'A project can hold up to 20 boards.',
    menu: 'Options for the board {{name}}',
    newNameOf: 'New name for the board {{name}}',
    forward: 'Move forward',
    backward: 'Move back',
    remove: 'Delete board',
    removeQuestion: 'Delete the board “{{name}}”?',
    removeDetail: 'Everything on it will be deleted, too.',
    failed: 'The boards could not be loaded.',
  },
  board: {
    gone: 'This board is gone',
    goneDetail: 'It may have been deleted elsewhere. See whether the trash still has it.',
    unreachable: 'The board could not be opened',
    unreachableDetail: 'Check your connection and try again.',
    unreadable: 'The copy on this computer could not be read',
    unreadableDetail: 'It may hold changes that are not saved online yet. Try again, or restart the program.',
    dropUnreadable: 'Discard the copy and open',
    peopleHere: 'People here: {{count}}',
    somebody: 'Somebody',
    over: 'Sharing has ended',
    overDetail: 'This is how the board was last. To work on it again, ask its owner for an invitation.',
    leftHere: 'Some changes are only on this computer. They will be saved when you sign in here again.',
    viewOnly: { shared: 'View only', 'newer-format': 'Made with a newer version. View only' },
    saving: {
      saved: 'Saved',
      saving: 'Saving',
      offline: 'Offline',
      sharing: 'Waiting',
      refused: 'Not saved',
      'storage-full': 'Storage full',
      'no-room': 'Not saved',
      'pictures-uploading': 'Uploading images',
      'pictures-failed': 'Images not uploaded',
    },
    savingDetail: {
      saved: 'All your changes are saved.',
      saving: 'Your changes are being saved.',
      offline: 'Your changes are on this computer and will be saved once you are connected.',
      sharing: 'Your changes are on this computer and will be saved once the sharing state is known.',
      refused: 'The server did not take this. Your changes are on this computer and will be saved with your next edit.',
      'storage-full':
        "The project owner's storage is full. Your changes are on this computer and will be saved once there is room.",
      'no-room':
        'This computer has no room for your changes. Free some, or leave this window open until you are online.',
      'pictures-uploading':
        'Your changes are saved. Some images are still on their way; they are safe on this computer.',
      'pictures-failed': 'Some images are only on this computer. Press "Try again" on them.',
    },
  },
  conflict: {
    newer: 'This board was changed elsewhere',
    newerDetail: 'Your own changes are safe on this computer. What should become of them?',
    newerFormatDetail:
      'A newer version of the program saved it. Update the program to edit it, or save your own changes as a new project.',
    noRoomDetail: 'This computer has no room for your changes. Please choose before you close the window.',
    newerAway: 'A board was also changed elsewhere. Your own changes wait on this computer for your choice.',
    deletedAway: 'A board is no longer on the server. Your own changes wait on this computer for your choice.',
    open: 'Open board',
    deleted: 'This board is not on the server',
    deletedDetail: 'It may have been deleted elsewhere. What you see here is only on this computer.',
    keepBoth: 'Save as a new project',
    keepMine: 'Overwrite',
    takeTheirs: 'Use the other one',
    discard: 'Remove from this computer',
    copyName: '{{name}} (my version)',
  },
};

export default project;
