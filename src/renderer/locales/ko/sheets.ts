const sheets = {
  title: '시트',
  create: '새 시트',
  untitled: '제목 없음',
  firstSheet: '시트1',
  listFailed: '시트 목록을 불러오지 못했어요.',
  emptyDetail: '자재 수량이나 예산을 계산하는 시트를 만들어 보세요.',
  titleField: '시트 제목',
  menuOf: '{{name}} 메뉴',
  newNameOf: '{{name}}의 새 이름',
  remove: '삭제',
  removeQuestion: '‘{{name}}’ 시트를 삭제할까요?',
  removeDetail: '{{DAYS_IN_TRASH}}일 안에 복원할 수 있어요.',
  tool: '시트',
  choose: '보드에 놓을 시트',
  gone: '시트를 찾을 수 없어요',
  goneDetail: '삭제됐거나 접근 권한이 없어졌어요. ‘삭제한 시트’에 남아 있다면 복원할 수 있어요.',
  unreachable: '시트를 열지 못했어요',
  unreachableDetail: '인터넷 연결을 확인하고 다시 시도해 주세요.',
  changeFailed: '변경하지 못했어요',
  changeFailedDetail: '잠시 뒤 다시 시도해 주세요.',
  isLocked: '이 시트는 지금 다른 창에서 편집 중이거나 다른 사람이 편집하고 있어요.',
  forbidden: '이 프로젝트에서는 보기만 할 수 있어요.',
  leftUnsaved: '시트가 아직 온라인에 저장되지 않았어요. 변경 내용은 이 컴퓨터에 있고, 자동으로 다시 저장해요.',
  leftGone: '시트가 삭제되었거나 더 이상 열 수 없어요. 변경 내용은 홈 화면에서 저장할 수 있어요.',
  leftUnkept: '시트가 저장되지 않았고 이 컴퓨터에 저장 공간도 없어요. 앱을 종료하기 전에 다시 열어 주세요.',
  leftTooLarge:
    '시트가 너무 커서 온라인에 저장되지 않았어요. 변경 내용은 이 컴퓨터에 있어요. 시트를 다시 열어 내용을 줄여 주세요.',
  tooLarge: '시트가 너무 커서 저장할 수 없어요',
  tooLargeDetail:
    '시트 하나는 {{MAX_SHEET_BYTES, size}}까지 저장할 수 있어요. 내용을 줄이거나 Excel 파일로 저장해 주세요.',
  outdated: '금액이 최신이 아니에요',
  saveExcel: 'Excel 파일로 저장',
  addExcel: '프로젝트에 Excel 파일로 추가',
  creatingExcel: 'Excel 파일을 만드는 중이에요.',
  excelAdded: '프로젝트에 Excel 파일을 추가했어요',
  excelSaved: 'Excel 파일을 저장했어요.',
  excelSavedWithHidden:
    'Excel 파일을 저장했어요. 숨긴 탭이나 행, 열의 내용도 들어 있어서 파일을 받은 사람이 볼 수 있어요.',
  excelFailed: 'Excel 파일을 만들지 못했어요',
  excelFailedDetail: '잠시 뒤 다시 시도해 주세요.',
  copyName: '{{name}} 복사본',
  copyUnsent: '최근 변경 내용을 아직 저장하고 있어요. 저장된 뒤에 복사해 주세요.',
  cardGone: '삭제한 시트예요',
  cardHidden: '볼 수 없는 프로젝트의 시트예요',
  cardEmpty: '빈 시트',
  trash: {
    title: '삭제한 시트',
    empty: '삭제한 시트가 없어요',
    restored: '시트를 복원했어요.',
    failed: '삭제한 시트를 불러오지 못했어요.',
  },
  toolbar: '도구 모음',
  sum: '합계',
  readOnly: '지금은 이 시트를 보기만 할 수 있어요. 편집할 수 있을 때는 위에 ‘편집’ 버튼이 보여요.',
  notEntered: '입력하는 동안 다른 곳에서 시트를 변경해서 ‘{{text}}’을(를) 입력하지 못했어요.',
  lease: {
    lockedByYou: '이 시트를 다른 곳에서 열어 두었어요',
    idle: '지금은 다른 사람도 편집할 수 있어요',
  },
  conflict: {
    newer: '다른 곳에서 이 시트를 변경했어요',
    newerAway: '다른 곳에서도 시트를 변경했어요. 내 변경 내용을 어떻게 할지 선택해 주세요.',
    open: '시트 열기',
    locked: '그사이 다른 사람이 편집을 시작했어요',
    gone: '이 시트를 더 이상 저장할 수 없어요',
    keepBoth: '새 시트로 저장',
    copyName: '{{name}} (내 버전)',
  },
};

export default sheets;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    sheets: typeof sheets;
  }
}
