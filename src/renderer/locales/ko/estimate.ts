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
  /** The program can't know whether the typed prices already include VAT. */
  withoutVat: '부가세를 따로 표시하지 않은 금액',
  subtotal: '공급가액',
  vat: '부가세 10%',
  total: '합계',
  /** In Excel files. */
  noAmountNote: '※ 금액이 비어 있는 항목은 합계에 포함되지 않았습니다.',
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
  refusedPaste:
    '‘{{label}}’에 ‘{{text}}’ 값을 쓸 수 없어서 붙여넣지 않았어요. 품목, 수량, 단위, 단가 열만 복사해 주세요.',
  refusedColumn: '‘{{text}}’ 값을 넣을 열이 없어서 붙여넣지 않았어요. 품목, 수량, 단위, 단가 열만 복사해 주세요.',
  textCut: '여기에는 {{max}}자까지 쓸 수 있어서 붙여넣은 글의 뒷부분이 빠졌어요.',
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
