const help = {
  settings: {
    rowTitle: '사용 안내',
    restart: '처음부터 다시 보기',
  },
  tips: {
    'first-project': '새 프로젝트를 만들면 사진과 자재를 붙일 보드가 바로 열려요.',
    'board-tools': '왼쪽 도구로 쓰고, 그리고, 사진을 붙여 보세요.',
    'board-saving': '보드는 저절로 저장돼요. 지금 어떤지는 여기에서 보여요.',
    folders: '폴더를 만들어 현장이나 고객별로 프로젝트를 나눠 보세요.',
    'more-boards': '한 프로젝트에 보드를 여러 개 둘 수 있어요.',
  },
  understood: '알겠어요',
  noMore: '그만 보기',
};

export default help;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    help: typeof help;
  }
}
