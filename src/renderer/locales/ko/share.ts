const share = {
  title: '‘{{name}}’ 공유',
  search: '이름이나 이메일로 초대',
  searchHint: '초대하면 공유가 켜지고, 초대받은 사람에게 바로 알림이 가요.',
  results: '초대할 수 있는 사람',
  invited: '{{name}} 님을 초대했어요.',
  availability: { available: '초대', member: '참여 중', pending: '초대됨' },
  nobody: '‘{{query}}’ 검색 결과가 없어요',
  nobodyDetail: '가입한 이메일 주소 전체를 입력해 보세요.',
  searchFailed: '검색하지 못했어요.',
  searchTooOften: '검색을 너무 자주 했어요. 잠시 뒤 다시 시도해 주세요.',
  people: '참여 중인 사람',
  peopleFailed: '참여 중인 사람을 불러오지 못했어요.',
  you: '{{name}} (나)',
  owner: '소유자',
  canEdit: '편집 가능',
  waiting: '초대 수락 대기 중',
  waitingUntil: '초대 수락 대기 중 · {{date}}까지',
  takeBack: '초대 취소',
  takeBackOf: '{{name}} 님 초대 취소',
  remove: '내보내기',
  removeOf: '{{name}} 님 내보내기',
  removeQuestion: '{{name}} 님을 내보낼까요?',
  removeDetail: '더 이상 이 프로젝트를 열 수 없어요. 함께 한 작업은 그대로 남아요.',
  removeFolderDetail: '더 이상 이 폴더의 프로젝트를 열 수 없어요. 함께 한 작업은 그대로 남아요.',
  mode: {
    label: '공유',
    private: '지금은 나만 볼 수 있어요',
    privateDetail: '공유를 켜면 초대한 사람이 이 프로젝트의 보드를 보고 편집할 수 있어요.',
    shared: '공유 중이에요',
    sharedDetail: '초대받은 사람만 열 수 있고, 서로의 변경 내용이 실시간으로 보여요.',
    folder: '이 폴더에서 공유를 켠 모든 프로젝트를 보고 편집할 수 있어요.',
  },
  steps: {
    shared: {
      saving: '작업을 저장하는 중',
      preparing: '공유를 준비하는 중',
      opening: '보드를 다시 연결하는 중',
    },
    private: {
      saving: '작업을 저장하는 중',
      preparing: '모두의 변경 내용을 모으는 중',
      opening: '보드를 다시 여는 중',
    },
  },
  step: '{{number}}/{{count}}',
  failed: {
    shared: '공유를 켜지 못했어요',
    private: '공유를 끄지 못했어요',
    detail: '작업은 안전하게 보관되어 있어요. 인터넷 연결을 확인하고 다시 시도해 주세요.',
    busy: '작업은 안전하게 보관되어 있어요. 동기화가 끝나면 다시 시도해 주세요.',
  },
  stop: {
    question: '공유를 끌까요?',
    detail: '나만 이 프로젝트를 열 수 있게 돼요. 함께 한 작업은 그대로 남아요.',
    detailPeople_other: '{{count}}명이 더 이상 열 수 없게 돼요. 함께 한 작업은 프로젝트에 그대로 남아요.',
    confirm: '공유 끄기',
  },
  leave: {
    action: '프로젝트에서 나가기',
    question: '‘{{name}}’에서 나갈까요?',
    detail: '다시 열려면 새로 초대받아야 해요. 내 작업은 프로젝트에 남아요.',
    confirm: '나가기',
    failed: '프로젝트에서 나가지 못했어요.',
    done: '‘{{name}}’에서 나왔어요.',
  },
  leaveFolder: {
    action: '폴더 전체에서 나가기',
    question: '‘{{name}}’ 프로젝트가 있는 폴더에서 나갈까요?',
    detail: '이 폴더로 공유받은 프로젝트를 더 이상 열 수 없어요. 내 작업은 프로젝트에 남아요.',
    failed: '폴더에서 나가지 못했어요.',
    done: '폴더에서 나왔어요.',
  },
  link: {
    unavailable: '이 버전에서는 초대 링크를 지원하지 않아요',
    instead: '보낸 사람에게 이메일 주소로 초대해 달라고 요청하세요. 초대는 종 모양 아이콘에서 볼 수 있어요.',
  },
  refused: {
    invitee_unavailable: '이 주소로 가입한 사람이 없어요.',
    already_member: '이미 참여 중인 사람이에요.',
    member: '이미 참여 중인 사람이에요.',
    conflict: '그사이 변경된 내용이 있어요. 목록을 다시 확인해 주세요.',
    other: '처리하지 못했어요. 인터넷 연결을 확인하고 다시 시도해 주세요.',
  },
  inbox: {
    title: '초대',
    empty: '새 초대가 없어요',
    emptyDetail: '누군가 프로젝트에 초대하면 여기에 표시돼요.',
    failed: '초대를 불러오지 못했어요.',
    project: '{{owner}} 님이 프로젝트에 초대했어요',
    folder: '{{owner}} 님이 폴더에 초대했어요',
    team: '{{owner}} 님이 팀에 초대했어요',
    teamProject: '{{owner}} 님이 팀 프로젝트에 게스트로 초대했어요',
    ownership: '{{owner}} 님이 팀의 소유자가 되어 달라고 요청했어요',
    until: '{{date}}까지',
    expired: '만료됨',
    accept: '참여하기',
    decline: '거절',
    dismiss: '삭제',
    answers: {
      expired: '만료된 초대예요. 다시 초대를 요청해 주세요.',
      gone: '취소된 초대예요.',
    },
    answerFailed: '응답을 보내지 못했어요.',
  },
};

export default share;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    share: typeof share;
  }
}
