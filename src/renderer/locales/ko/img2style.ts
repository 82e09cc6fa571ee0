const img2style = {
  selectPicture: '보드에서 이미지를 하나 선택해 주세요',
  domains: { interior: '인테리어', architecture: '건축' },
  categories: { Mood: '분위기', Material: '자재', Drawing: '드로잉', Camera: '카메라', Presentation: '프레젠테이션' },
  wishes: '추가 요청 (선택)',
  run: '적용',
};

export default img2style;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    img2style: typeof img2style;
  }
}
