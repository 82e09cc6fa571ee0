const img2style = {
  selectPicture: '보드에서 이미지를 하나 선택해 주세요',
  domains: { interior: '인테리어', architecture: '건축' },
  wishes: '추가 요청 (선택)',
  run: '적용',
};

export default img2style;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    img2style: typeof img2style;
  }
}
