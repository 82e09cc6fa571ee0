const team = {
  create: {
    title: '팀 만들기',
    name: '팀 이름',
    hint: '팀원에게 보여요. 나중에 바꿀 수 있어요.',
    submit: '만들기',
    done: '‘{{name}}’ 팀을 만들었어요. 이제 팀원을 초대해 보세요.',
    another: '새 팀',
  },
  settings: '팀 설정',
  settingsOf: '{{name}} 팀 설정',
  newFolderOf: '{{name}} 팀에 새 폴더 만들기',
  tabs: { people: '팀원', usage: 'AI 사용 내역' },
  name: '팀 이름',
  rename: '저장',
  renamed: '팀 이름을 바꿨어요.',
  failed: '팀 정보를 불러오지 못했어요.',
  gone: '더 이상 이 팀의 팀원이 아니에요.',
  roles: { owner: '소유자', admin: '관리자', editor: '편집자' },
  roleDetails: {
    admin: '관리자는 팀원을 초대하고 제외하며, 프로젝트를 삭제할 수 있어요.',
    editor: '편집자는 팀의 모든 프로젝트를 만들고 편집할 수 있어요.',
  },
  inviteRole: '초대할 역할',
  roleOf: '{{name}} 님의 역할',
  joined: '{{date}} 참여',
  invitedAs: '{{role}}로 초대됨 · {{date}}까지',
  memberMenu: '{{name}} 님 메뉴',
  formerMember: '이전 팀원',
  remove: {
    action: '팀에서 제외하기',
    question: '{{name}} 님을 팀에서 제외할까요?',
    detail:
      '팀 프로젝트를 바로 열 수 없게 돼요. 함께 한 작업은 팀에 남아요. 이 팀원이 보낸 초대 중 아직 수락하지 않은 초대는 취소돼요.',
    linksStay:
      '이 팀원이 만든 편집 링크는 더 이상 열리지 않으니, 필요하면 고객에게 새 링크를 보내세요. 관리자로서 알게 된 다른 게스트 링크는 계속 열릴 수 있어요. 계정 화면의 ‘게스트 링크가 있는 보드’에서 취소할 수 있어요.',
    confirm: '제외하기',
  },
  transfer: {
    action: '소유자로 지정',
    question: '{{name}} 님에게 팀을 넘길까요?',
    detail: '{{name}} 님이 수락하면 소유자가 바뀌고, 나는 관리자가 돼요.',
    confirm: '요청 보내기',
    sent: '{{name}} 님의 수락을 기다리고 있어요. 수락하면 팀의 소유자가 바뀌어요.',
    cancel: '요청 취소',
    received: '{{name}} 님이 이 팀의 소유자가 되어 달라고 요청했어요.',
    accept: '수락',
    decline: '거절',
    accepted: '이제 팀의 소유자예요.',
  },
  leave: {
    action: '팀에서 나가기',
    question: '‘{{name}}’ 팀에서 나갈까요?',
    detail:
      '팀 프로젝트를 열 수 없게 돼요. 내 작업은 팀에 남아요. 내가 만든 게스트용 편집 링크와 아직 수락하지 않은 초대가 있다면 취소돼요.',
    confirm: '나가기',
    done: '‘{{name}}’ 팀에서 나왔어요.',
    owner: '팀에서 나가려면 먼저 다른 팀원을 소유자로 지정하세요.',
  },
  usage: {
    empty: '아직 AI 사용 내역이 없어요',
    emptyDetail: '팀 보드에서 AI로 만든 결과가 여기에 표시돼요.',
    more: '이전 내역 보기',
    moreFailed: '이전 내역을 불러오지 못했어요.',
    somebody: '탈퇴한 사용자',
    deletedBoard: '삭제된 프로젝트',
  },
  project: {
    members: '‘{{team}}’ 팀원은 모두 이 프로젝트를 편집할 수 있어요.',
    manageTeam: '팀원 관리',
    seeTeam: '팀원 보기',
    asGuest: '이 프로젝트에 게스트로 참여하고 있어요.',
    inviteGuest: '이메일로 게스트 초대',
    guestHint: '팀원이 아닌 사람에게 이 프로젝트만 공유해요.',
    guests: '게스트',
    noGuests: '아직 게스트가 없어요.',
  },
  trashOf: '휴지통 선택',
  trashHint: '팀 프로젝트는 오른쪽 위에서 팀을 선택하면 보여요.',
  trashOfManagers: '삭제한 팀 프로젝트는 팀의 소유자나 관리자가 복원할 수 있어요.',
  refused: {
    closeBoardsBeforeAccept: '이 팀의 열린 보드를 다른 컴퓨터에서도 모두 닫고 다시 수락해 주세요.',
    exists: '이미 참여 중인 사람이에요.',
    notAllowed: '이 작업을 할 권한이 없어요.',
    changed: '그사이 변경된 내용이 있어요. 다시 확인해 주세요.',
    name: '팀 이름은 {{MAX_TEAM_NAME_LENGTH}}자까지 쓸 수 있어요.',
    noAccount: '가입한 사람을 찾을 수 없어요. 이메일 주소로 초대해 주세요.',
    busy: '다른 변경을 처리하고 있어요. 잠시 뒤 다시 시도해 주세요.',
    other: '문제가 생겼어요. 계속되면 고객센터에 알려 주세요.',
  },
};

export default team;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    team: typeof team;
  }
}
