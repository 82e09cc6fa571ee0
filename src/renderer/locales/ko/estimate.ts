const estimate = {
  block: '견적서',
  blockSubtext: '합계가 자동으로 계산되는 견적서',
  title: '견적서',
  number: '견적번호',
  issuedOn: '견적일',
  validUntil: '유효기간',
  recipient: '받는 분',
  /** English has no word that follows the name. */
  addressee: '{{name}} 귀하',
  supplier: '공급자',
  party: {
    name: '상호',
    ceo: '대표자',
    regNo: '사업자등록번호',
    address: '주소',
    phone: '전화',
    email: '이메일',
    bizType: '업태',
    bizItem: '종목',
  },
  seal: '도장',
  sealChoose: '도장 이미지 선택',
  sealRemove: '도장 삭제',
  sealUnreadable: '지원하지 않는 이미지 파일이에요.',
  sum: '합계금액',
  inWords: '일금 {{words}}원정',
  withVat: '부가세 포함',
  withoutVat: '부가세 별도',
  subtotal: '공급가액',
  vat: '부가세 10%',
  total: '합계',
  notes: '비고',
  notesHint: '결제 조건, 공사 기간 등',
  columns: { n: '번호', d: '품목', q: '수량', u: '단위', p: '단가', a: '금액' },
  row: {
    add: '행 추가',
    menu: '{{number}}행 메뉴',
    above: '위에 행 추가',
    below: '아래에 행 추가',
    remove: '행 삭제',
    full: '견적서에는 {{max}}행까지 넣을 수 있어요.',
  },
  refused: '‘{{label}}’에 ‘{{text}}’ 값을 쓸 수 없어서 이전 값으로 되돌렸어요.',
  refusedDiscount: '수량은 음수로 쓸 수 없어요. 할인은 단가를 음수로 입력해 주세요.',
  pasted_other: '항목 {{count}}개를 붙여넣었어요. 합계 {{sum}}',
  pasteReplaced: '덮어쓴 행: {{names}}',
  pasteLeftOut: '합계에서 제외한 행: {{names}}',
  pasteTakenForSums: '합계나 세금으로 보고 제외한 행: {{names}}',
  pasteAddItems: '항목으로 추가',
  pasteTwice: '두 번 더했을 수 있는 행: {{names}}',
  pasteUnused: '계산에 쓰지 않은 열: {{names}}',
  pasteMore: '외 {{count}}개',
  pasteCut_other: '단가는 원 단위, 수량은 소수점 아래 셋째 자리까지 쓸 수 있어서 숫자 {{count}}개의 자릿수를 줄였어요.',
  pasteChanged_other: '{{count}}행의 금액이 복사한 금액과 달라요. 수량과 단가를 확인해 주세요.',
  pasteTotal:
    '붙여넣은 항목의 합계는 {{sum}}인데 복사한 합계는 {{total}}이에요. 빠지거나 두 번 들어간 항목이 있는지 확인해 주세요.',
  pasteVatTwice:
    '복사한 합계에는 부가세가 포함되어 있는데, 견적서가 부가세를 한 번 더 더해요. 단가를 부가세를 뺀 금액으로 바꿔 주세요.',
  textCut: '여기에는 {{max}}자까지 쓸 수 있어서 붙여넣은 글의 뒷부분이 빠졌어요.',
  pasteSkipped_other: '셀 {{count}}개는 숫자가 아니어서 붙여넣지 못했어요.',
  pasteFull_other:
    '견적서에는 {{max}}행까지 넣을 수 있어서 {{count}}행을 붙여넣지 못했어요. 더 긴 견적은 시트에 작성해 주세요.',
  look: {
    of: '‘{{column}}’ 셀 스타일',
    bold: '굵게',
    sm: '작게',
    lg: '크게',
    red: '빨강',
    blue: '파랑',
    green: '초록',
    muted: '흐리게',
  },
  design: { label: '견적서 디자인', green: '그린', mono: '모노', form: '서식' },
  addVat: '부가세 추가',
  company: {
    mine: '내 회사',
    fill: '내 회사 정보 불러오기',
    save: '이 공급자를 내 회사로 저장',
    saved: '다음 견적서부터 이 정보가 자동으로 입력돼요.',
    none: '저장한 회사 정보가 없어요. 공급자를 입력한 뒤 저장해 주세요.',
    failed: '처리하지 못했어요. 잠시 뒤 다시 시도해 주세요.',
  },
  recent: { title: '최근 거래처', none: '최근 거래처가 없어요', forget: '{{name}} 목록에서 삭제' },
};

export default estimate;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    estimate: typeof estimate;
  }
}
