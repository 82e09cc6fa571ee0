const activity = {
  job: {
    preparing: '준비하는 중',
    serverAcceptedMessage: '요청을 받았어요',
    serverQueuedMessage: '순서를 기다리는 중',
    runningMessage: '만드는 중',
    saving: '저장하는 중',
  },
  others: '다른 사람이 만들고 있어요',
  unconfirmed: '아직 만들지 못했어요',
  unconfirmedDetail: '연결을 확인하고 다시 시도해 주세요. 같은 요청이 두 번 만들어지지는 않아요.',
  failed: '만들지 못했어요',
  refused: '시작하지 못했어요',
  remove: '지우기',
  reword: '설명 고치기',
  notCancelled: '이미 마무리하고 있어서 취소할 수 없어요.',
  arrived: '새 이미지가 보드에 도착했어요.',
  openBoard: '보드 열기',
  failures: {
    quota: '이번 달에 쓸 수 있는 생성 횟수를 모두 썼어요. 요금제를 확인해 주세요.',
    offline: '서버에 연결하지 못했어요. 인터넷 연결을 확인하고 다시 시도해 주세요.',
    source: '원본 이미지를 읽지 못했어요. 이미지가 업로드된 뒤 다시 시도해 주세요.',
    refused: '이 내용으로는 만들 수 없어요. 표현을 바꿔 다시 시도해 주세요.',
    prompt: '만들고 싶은 장면을 적어 주세요.',
    readOnly: '지금은 이 보드를 바꿀 수 없어요.',
    account: '로그인한 계정이 바뀌었어요. 다시 시도해 주세요.',
    unknown: '잠시 뒤 다시 시도해 주세요.',
  },
};

export default activity;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    activity: typeof activity;
  }
}
