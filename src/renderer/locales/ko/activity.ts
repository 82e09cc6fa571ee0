const activity = {
  job: {
    preparingServerInputsMessage: '요청 준비 중',
    modelDownload: '모델 다운로드 중',
    working: '이 컴퓨터에서 처리 중',
    serverAcceptedMessage: '요청 접수됨',
    serverQueuedMessage: '대기 중',
    runningMessage: '생성 중',
    saving: '저장 중',
  },
  download: {
    runningMessage: '저장 중',
    success: '저장됨',
    failed: '저장하지 못했어요',
    notWritable:
      '이 위치에 저장할 수 없어요. 같은 이름의 파일이 다른 프로그램에 열려 있으면 닫고 다시 시도하거나, 다른 위치를 선택해 주세요.',
    open: '열기',
    notOpened: '파일을 열지 못했어요. 옮겨졌거나 삭제됐을 수 있어요.',
  },
  print: {
    creatingPdf: 'PDF를 만드는 중이에요.',
    preparing: '인쇄할 내용을 준비하는 중이에요.',
  },
  others: '다른 사람이 생성하고 있어요',
  late: '아직 결과가 없어요',
  lateDetail: '생성을 시작한 사람이 이 보드를 다시 열면 결과가 추가돼요.',
  lateTeamDetail: '생성이 끝났다면 결과는 AI 생성 > 만든 이미지에 있어요.',
  lateGuestDetail: '생성이 끝났다면 팀 멤버가 AI 생성 > 만든 이미지에서 결과를 찾을 수 있어요.',
  unsentDetail: '요청이 전송되지 않았어요. 생성을 시작한 사람이 다시 시도할 수 있어요.',
  unconfirmed: '아직 생성되지 않았어요',
  unconfirmedDetail: '요청이 도착했는지 확인하지 못했어요. 다시 시도해 주세요. 같은 요청이 두 번 실행되지는 않아요.',
  failed: '생성하지 못했어요',
  refused: '시작하지 못했어요',
  remove: '삭제',
  reword: '설명 수정',
  notCancelled: '거의 완료되어 취소할 수 없어요.',
  undoneTooLate: '이미 시작되어 취소할 수 없어요. 결과는 AI 생성 > 만든 이미지에 있어요.',
  arrived: '보드에 새 결과가 추가됐어요.',
  openBoard: '보드 열기',
  boardLost: '새 결과를 추가할 보드를 더 이상 열 수 없어요. 결과는 AI 생성 > 만든 이미지에 있어요.',
  ready: '결과가 완성됐어요.',
  openTool: '보기',
  failures: {
    neverSent: '생성이 중단됐어요. 다시 시도해 주세요. 같은 요청이 두 번 실행되지는 않아요.',
    quota: '이번 달에 쓸 수 있는 생성 횟수를 모두 썼어요. 더 필요하면 계정 설정의 ‘문의’로 알려 주세요.',
    beingChecked: '결과를 아직 확인하고 있어요. 확인이 끝나면 AI 생성 > 만든 이미지에 나타나요.',
    offline: '서버에 연결하지 못했어요. 인터넷 연결을 확인하고 다시 시도해 주세요.',
    source: '원본 이미지를 읽지 못했어요. 이미지가 업로드된 뒤 다시 시도해 주세요.',
    pictureChanged: '그동안 보드의 이미지를 자르거나 바꿨어요. 결과를 새 이미지로 저장해 주세요.',
    pictureGone: '그동안 이미지를 지우거나 옮기거나 잘라서 편집을 시작하지 않았어요. 이미지를 다시 선택해 주세요.',
    shape: '선택한 AI 모델은 이 이미지의 비율을 지원하지 않아요. 다른 모델을 선택해 주세요.',
    tooLarge: '선택한 AI 모델이 처리하기에는 이미지가 너무 커요. 더 작은 이미지를 선택해 주세요.',
    prompt: '만들고 싶은 장면을 적어 주세요.',
    boardDeleted: '삭제된 보드예요. 결과를 추가할 다른 보드를 선택해 주세요.',
    readOnly: '지금은 이 보드를 편집할 수 없어요.',
    account: '로그인한 계정이 바뀌었어요. 다시 시도해 주세요.',
    serverBusy: '지금 서버에 문제가 있어요. 몇 분 뒤 다시 시도해 주세요.',
    notSetUp: '연결된 서버가 없어 AI 도구를 사용할 수 없어요.',
    teamDisabled: '이 팀은 지금 AI 도구를 사용할 수 없어요. 팀 관리자에게 문의해 주세요.',
    settings: '선택한 모델이 지원하지 않는 설정이에요. 설정을 바꾸거나 다른 모델을 선택해 주세요.',
    noReferences: '이 모델은 참고 이미지를 지원하지 않아요. 참고 이미지를 빼거나 다른 모델을 선택해 주세요.',
    tooManyReferences: '참고 이미지가 너무 많아요. 몇 개를 빼 주세요.',
    tooManyAreas: '선택한 영역이 너무 많아요. 몇 개를 빼 주세요.',
    unreadable: '열 수 없는 이미지예요. 다른 이미지를 선택해 주세요.',
    signInAgain: '로그인이 만료됐어요. 다시 로그인한 뒤 시도해 주세요.',
    diskSpace: '컴퓨터의 저장 공간이 부족해요. 공간을 확보한 뒤 다시 시도해 주세요.',
    unknown: '문제가 생겼어요. 계속되면 고객센터에 알려 주세요.',
  },
};

export default activity;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    activity: typeof activity;
  }
}
