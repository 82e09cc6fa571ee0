const tools = {
  project: {
    general: '일반',
    folders: '폴더',
    newFolder: '새 폴더',
    folderName: '폴더 이름',
    folderMenu: '{{name}} 폴더 메뉴',
    deleteFolder: '폴더 지우기',
    deleteFolderQuestion: '‘{{name}}’ 폴더를 지울까요?',
    deleteFolderDetail: '안에 있는 프로젝트는 ‘{{general}}’ 폴더로 옮겨져요.',
    generalStays: '‘{{general}}’ 폴더는 지울 수 없어요. 폴더를 지우면 프로젝트가 이곳으로 옮겨져요.',
    moveStateChanged: '그사이 프로젝트가 바뀌었어요. 목록을 확인해 주세요. ({{code}})',
  },
};

export default tools;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    tools: typeof tools;
  }
}
