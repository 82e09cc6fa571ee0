const sheets = {
  title: '시트',
  create: '새 시트',
  untitled: '제목 없음',
  firstSheet: '시트1',
  listFailed: '시트 목록을 불러오지 못했어요.',
  emptyDetail: '자재 수량이나 예산을 계산하는 시트를 만들어 보세요.',
  titleField: '시트 제목',
  menuOf: '{{name}} 메뉴',
  rename: '이름 바꾸기',
  newNameOf: '{{name}}의 새 이름',
  placeOnBoard: '보드에 놓기',
  remove: '삭제',
  removeQuestion: '‘{{name}}’ 시트를 삭제할까요?',
  removeDetail: '{{DAYS_IN_TRASH}}일 안에 복원할 수 있어요.',
  tool: '시트',
  choose: '보드에 놓을 시트',
  gone: '시트를 찾을 수 없어요',
  goneDetail: '삭제됐거나 접근 권한이 없어졌어요. ‘삭제한 시트’에 남아 있다면 복원할 수 있어요.',
  unreachable: '시트를 열지 못했어요',
  unreachableDetail: '인터넷 연결을 확인하고 다시 시도해 주세요.',
  changed: '{{date}}에 변경',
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
  outdatedDetail: '계산이 너무 오래 걸리는 수식이 있어요. 그 수식을 지우거나 고치면 모든 금액을 다시 계산해요.',
  saveExcel: 'Excel 파일로 저장',
  addExcel: '프로젝트에 Excel 파일로 추가',
  creatingExcel: 'Excel 파일을 만드는 중이에요.',
  excelAdded: '프로젝트에 Excel 파일을 추가했어요',
  excelSaved: 'Excel 파일을 저장했어요.',
  excelSavedWithHidden:
    'Excel 파일을 저장했어요. 숨긴 탭이나 행, 열의 내용도 들어 있어서 파일을 받은 사람이 볼 수 있어요.',
  excelFailed: 'Excel 파일을 만들지 못했어요',
  excelFailedDetail: '잠시 뒤 다시 시도해 주세요.',
  savePdf: 'PDF로 저장',
  saveAllPdf: '모든 탭을 PDF로 저장',
  pdfSaved: 'PDF를 저장했어요.',
  print: '인쇄',
  printAll: '모든 탭 인쇄',
  printEmpty: '인쇄할 내용이 없어요. 먼저 셀에 내용을 입력해 주세요.',
  exportStopped: '시트를 내보내지 않았어요',
  exportStoppedDetail: '수식을 계산하는 동안 “{{name}}” 시트에서 나갔어요. 시트를 다시 열고 내보내 주세요.',
  printFailed: '시트를 내보내지 못했어요',
  printFailedDetail: '잠시 뒤 다시 시도해 주세요.',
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
  readOnly: {
    title: '보기 전용',
    detail: '지금은 이 시트를 보기만 할 수 있어요. 편집할 수 있을 때는 위에 ‘편집’ 버튼이 보여요.',
  },
  notEntered: {
    changed: '입력하는 동안 다른 곳에서 시트의 이 부분을 변경해서 ‘{{text}}’을(를) 입력하지 못했어요.',
    readOnly: '입력하는 동안 시트를 편집할 수 없게 되어 ‘{{text}}’을(를) 입력하지 못했어요.',
  },
  mergedCells: '이렇게 하면 병합한 셀이 나뉘어요. 먼저 병합을 해제해 주세요.',
  pasteFailed: '붙여넣지 못했어요. 계속되면 고객센터에 알려 주세요.',
  cutCopied: '다른 시트에서 잘라낸 셀은 복사만 돼요. 필요 없으면 원래 시트에서 지워 주세요.',
  pastedAmounts: {
    missing: '{{total}} 셀의 합계에 붙여넣은 금액이 빠져 있어요: {{amounts}}. 수식의 범위를 확인해 주세요.',
    double:
      '{{total}} 셀의 합계에 붙여넣은 금액이 두 번 들어갔을 수 있어요: {{amounts}}. 소계나 세금이면 수식의 범위에서 빼 주세요.',
  },
  nameRefused:
    '‘{{text}}’은(는) 이 시트에 있는 셀이나 이름이 아니에요. 새 이름은 글자로 시작하고 띄어쓰기가 없어야 하며, 함수나 탭 이름과 달라야 해요.',
  sort: {
    ascending: '오름차순 정렬',
    descending: '내림차순 정렬',
    running: '정렬하는 중이에요.',
    besideGap:
      '빈 열 옆에 있는 내용이 같은 표인지 알 수 없어서 정렬하지 않았어요. 함께 정렬할 셀을 모두 선택한 뒤 다시 정렬해 주세요.',
    byBalance: '이 열의 값은 바로 위 행에 이어서 계산되기 때문에 정렬 기준으로 쓸 수 없어요. 다른 열을 선택해 주세요.',
    closed: '정렬이 끝나기 전에 시트에서 나가서 정렬하지 못했어요. 시트를 다시 열고 정렬해 주세요.',
    dependsOnOrder: '행 순서에 따라 값이 달라지는 수식이 있어서 정렬할 수 없어요.',
    mergedCells: '병합한 셀은 정렬할 수 없어요. 먼저 병합을 해제해 주세요.',
    noTable: '정렬할 열에서 셀을 선택해 주세요.',
    notCalculated: '시트의 수식을 계산하지 못해서 정렬하지 않았어요. 다시 시도해 주세요.',
  },
  linkedImages: {
    ask: '이 시트는 다른 웹사이트의 이미지를 표시해요. 이미지를 불러오면 셀 내용이 그 웹사이트로 전송될 수 있으니, 시트를 만든 사람을 믿을 수 있을 때만 불러오세요.',
    load: '이미지 불러오기',
  },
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
