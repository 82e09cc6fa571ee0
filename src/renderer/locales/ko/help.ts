const help = {
  settings: {
    rowTitle: '사용 안내',
    restart: '처음부터 다시 보기',
  },
};

export default help;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    help: typeof help;
  }
}
