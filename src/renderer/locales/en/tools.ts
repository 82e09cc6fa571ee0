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
};

export default tools;
