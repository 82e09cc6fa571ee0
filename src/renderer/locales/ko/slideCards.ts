const slideCards = {
  tool: '슬라이드',
  gone: '삭제한 슬라이드예요.',
  notHere: '열면 내려받아요',
  choose: '보드에 놓을 슬라이드',
  create: '새 슬라이드',
  fromDeck: 'PowerPoint 가져오기',
  createFailed: '슬라이드를 만들지 못했어요.',
  rename: '이름 바꾸기',
  newNameOf: '‘{{name}}’의 새 이름',
  renameFailed: '이름을 바꾸지 못했어요.',
  placeOnBoard: '보드에 놓기',
  copied: '‘{{name}}’ 프로젝트로 복사했어요.',
  copyFailed: '복사하지 못했어요.',
  trash: {
    title: '삭제한 슬라이드',
    empty: '삭제한 슬라이드가 없어요.',
    restored: '슬라이드를 복원했어요.',
    restoreFailed: '복원하지 못했어요.',
    failed: '삭제한 슬라이드를 불러오지 못했어요.',
  },
  deck: {
    question: '‘{{name}}’ 파일을 어떻게 가져올까요?',
    questionMany_other: '프레젠테이션 {{count}}개를 어떻게 가져올까요?',
    keep: '파일 그대로 두기',
    keepHint: '보드에서 미리 보고 내려받아요.',
    make: '슬라이드로 만들기',
    makeHint: '글과 도형을 여기서 고쳐요.',
    reading: '‘{{name}}’ 읽는 중',
    adding: '‘{{name}}’ 페이지 만드는 중',
    progress: '{{total}}장 중 {{done}}장',
    failed: '‘{{name}}’ 파일로 슬라이드를 만들지 못했어요',
    added: '슬라이드를 추가했습니다',
    addedSlides: '슬라이드 {{slides}}개를 추가했습니다',
    addedPage: '슬라이드에 페이지를 더했습니다',
    addedPages: '슬라이드에 페이지 {{pages}}개를 더했습니다',
    addedBoth: '슬라이드 {{slides}}개를 추가하고 페이지 {{pages}}개를 더했습니다',
    missingPictures_other: '이미지 {{count}}개는 넣지 못했습니다',
    flat: '‘{{name}}’은 이전 PPT 형식이라 슬라이드를 이미지로 넣었어요. 글을 고치려면 PPTX로 저장해서 가져와 주세요.',
    open: '슬라이드 열기',
    omitted: '‘{{name}}’에서 다음은 빠지거나 단순해졌어요.',
    onSlides: '{{slides}}번 슬라이드',
  },
  omissions: {
    slide: '읽을 수 없는 슬라이드',
    chart: '차트',
    diagram: 'SmartArt',
    table: '표',
    object: '포함된 파일',
    element: '알 수 없는 개체',
    picture: '이미지',
    video: '동영상',
    audio: '소리',
    model3d: '3D 모델',
    animation: '애니메이션',
    transition: '화면 전환',
    gradient: '그라데이션 (한 가지 색으로 바뀜)',
    pictureFill: '이미지 채우기 (사각형으로 바뀜)',
  },
  errors: {
    office_file_damaged: '파일이 손상되어 읽을 수 없어요.',
    office_file_encrypted: '암호가 걸린 파일이에요. 암호를 푼 파일로 다시 시도해 주세요.',
    office_file_too_large: '파일이 너무 커요.',
    presentation_empty: '이 파일에는 슬라이드가 없어요.',
  },
};

export default slideCards;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    slideCards: typeof slideCards;
  }
}
