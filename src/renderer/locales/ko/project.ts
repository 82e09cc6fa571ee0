const project = {
  boards: {
    title: '보드',
    create: '새 보드',
    newName: '보드 {{number}}',
    renameProject: '프로젝트 이름 바꾸기',
    choose: '이 프로젝트의 보드',
    full: '프로젝트 하나에 보드는 20개까지 만들 수 있어요.',
    menu: '{{name}} 보드 메뉴',
    newNameOf: '{{name}} 보드의 새 이름',
    forward: '왼쪽으로 이동',
    backward: '오른쪽으로 이동',
    remove: '보드 삭제',
    removeQuestion: '‘{{name}}’ 보드를 삭제할까요?',
    removeDetail: '보드의 내용도 모두 삭제돼요.',
    failed: '보드 목록을 불러오지 못했어요.',
  },
  board: {
    gone: '보드를 찾을 수 없어요',
    goneDetail: '다른 곳에서 삭제했을 수 있어요. 휴지통을 확인해 보세요.',
    unreachable: '보드를 열지 못했어요',
    unreachableDetail: '인터넷 연결을 확인하고 다시 시도해 주세요.',
    unreadable: '이 컴퓨터에 있는 사본을 읽지 못했어요',
    unreadableDetail: '아직 온라인에 저장되지 않은 변경이 있을 수 있어요. 다시 시도하거나 앱을 다시 시작해 주세요.',
    dropUnreadable: '사본을 버리고 열기',
    peopleHere_other: '함께 보는 사람 {{count}}명',
    somebody: '함께 보는 사람',
    over: '더 이상 접근할 수 없어요',
    overDetail: '마지막 버전이에요. 다시 편집하려면 소유자에게 초대를 요청하세요.',
    leftHere: '일부 변경 내용이 이 컴퓨터에만 있어요. 여기서 다시 로그인하면 저장돼요.',
    viewOnly: { shared: '보기 전용', 'newer-format': '보기 전용: 새 버전에서 만든 보드' },
    saving: {
      saved: '저장됨',
      saving: '저장 중',
      offline: '오프라인',
      sharing: '저장 대기',
      refused: '저장 안 됨',
      'storage-full': '저장 공간 부족',
      'no-room': '저장 안 됨',
      'pictures-uploading': '이미지 업로드 중',
      'pictures-failed': '이미지 업로드 안 됨',
    },
    savingDetail: {
      saved: '모든 변경 내용이 저장됐어요.',
      saving: '변경 내용을 저장하고 있어요.',
      offline: '변경 내용은 이 컴퓨터에 있어요. 연결되면 저장돼요.',
      sharing: '변경 내용은 이 컴퓨터에 있어요. 공유 상태를 확인한 뒤 저장돼요.',
      refused: '서버에 저장하지 못했어요. 변경 내용은 이 컴퓨터에 있고, 다음에 편집할 때 함께 저장돼요.',
      'storage-full':
        '프로젝트 소유자의 저장 공간이 가득 찼어요. 변경 내용은 이 컴퓨터에 있으며, 공간이 생기면 저장돼요.',
      'no-room': '이 컴퓨터에 저장 공간이 없어요. 공간을 비우거나 연결될 때까지 이 창을 열어 두세요.',
      'pictures-uploading': '변경 내용은 저장됐어요. 이미지를 업로드하고 있어요.',
      'pictures-failed': '일부 이미지가 이 컴퓨터에만 있어요. 이미지에서 ‘다시 시도’를 눌러 주세요.',
    },
  },
  conflict: {
    newer: '다른 곳에서 이 보드를 변경했어요',
    newerDetail: '변경한 내용은 이 컴퓨터에 그대로 있어요. 어떻게 할까요?',
    newerFormatDetail: '새 버전에서 저장한 보드예요. 앱을 업데이트하거나, 변경한 내용을 새 프로젝트로 저장해 주세요.',
    noRoomDetail: '이 컴퓨터에 저장 공간이 없어요. 창을 닫기 전에 어떻게 할지 선택해 주세요.',
    newerAway: '다른 곳에서도 보드를 변경했어요. 내 변경 내용을 어떻게 할지 선택해 주세요.',
    deletedAway: '보드가 서버에 없어요. 내 변경 내용을 어떻게 할지 선택해 주세요.',
    open: '보드 열기',
    deleted: '이 보드가 서버에 없어요',
    deletedDetail: '다른 곳에서 삭제했을 수 있어요. 지금 보이는 내용은 이 컴퓨터에만 있어요.',
    keepBoth: '새 프로젝트로 저장',
    keepMine: '덮어쓰기',
    takeTheirs: '다른 버전 사용',
    discard: '이 컴퓨터에서 삭제',
    copyName: '{{name}} (내 버전)',
  },
};

export default project;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    project: typeof project;
  }
}
