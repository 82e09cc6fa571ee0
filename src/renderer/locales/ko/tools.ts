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
  common: { source: '원본', result: '결과' },
  ai: {
    create: '이미지 만들기',
    stylise: '스타일 바꾸기',
    upscale: '업스케일',
    cutOut: '배경 지우기',
    erase: '매직 지우개',
    compare: '원본과 비교',
    again: '한 번 더 만들기',
    measuring: '이미지 크기를 확인하는 중',
    sourceMissing: '이미지를 불러오지 못했어요.',
    largeEnough: '나머지 크기는 원본과 차이가 작아 보이지 않아요.',
    upscaleOptions: { enhance: '크기 그대로 선명하게', '2k': '2K까지 크게', '4k': '4K까지 크게' },
    eraseHint: '지울 부분을 칠해 주세요',
    brushSize: '붓 크기',
    undoStroke: '마지막 칠 되돌리기',
    eraseNow: '지우기',
  },
};

export default tools;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    tools: typeof tools;
  }
}
