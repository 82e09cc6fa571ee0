import type korean from '../ko/tools.ts';

const tools: typeof korean = {
  project: {
    general: 'General',
    folders: 'Folders',
    newFolder: 'New folder',
    folderName: 'Folder name',
    folderMenu: 'Options for the folder {{name}}',
    deleteFolder: 'Delete folder',
    deleteFolderQuestion: 'Delete the folder “{{name}}”?',
    deleteFolderDetail: 'The projects in it move to “{{general}}”.',
    generalStays: '“{{general}}” cannot be deleted. It takes in the projects of deleted folders.',
    moveStateChanged: 'The project has changed meanwhile. Have a look at the list. ({{code}})',
  },
  common: { source: 'Source', result: 'Result' },
  ai: {
    create: 'Create an image',
    stylise: 'Change the style',
    upscale: 'Upscale',
    cutOut: 'Remove background',
    erase: 'Magic eraser',
    compare: 'Compare with the source',
    again: 'Make another one',
    measuring: 'Reading the size of the picture',
    sourceMissing: 'The picture could not be loaded.',
    largeEnough: 'Sizes that would hardly differ from the source are left out.',
    upscaleOptions: { enhance: 'Clearer, same size', '2k': 'Up to 2K', '4k': 'Up to 4K' },
    eraseHint: 'Brush over what should go',
    brushSize: 'Brush size',
    undoStroke: 'Undo the last stroke',
    eraseNow: 'Erase',
  },
};

export default tools;
