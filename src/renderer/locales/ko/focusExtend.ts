const focusExtend = {
  hint: '틀을 이미지 안에 두면 그 부분을 자세히 다시 그리고, 밖으로 넓히면 빈 곳을 자연스럽게 채워요.',
  focusMiddle: '가운데 초점',
  extendAll: '사방으로 확장',
  ratio: '틀 비율',
  frame: '틀',
  subject: {
    title: '피사체',
    hint: '표시하면 초점에서는 피사체만 다시 그리고, 확장에서는 피사체를 그대로 지켜요.',
    mark: '피사체 표시',
    done: '틀로 돌아가기',
    clear: '표시 지우기',
  },
  runFocus: '초점 이미지 만들기',
  runExtend: '이미지 확장하기',
  merge: { redrawPrompt: '다시 그릴 내용', fillPrompt: '채울 내용' },
  controls: {
    promptPlaceholder: {
      focus: '예: 소파 패브릭의 질감을 살려 주세요',
      extend: '예: 왼쪽에 큰 창과 화분을 이어서 그려 주세요',
    },
  },
};

export default focusExtend;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    focusExtend: typeof focusExtend;
  }
}
