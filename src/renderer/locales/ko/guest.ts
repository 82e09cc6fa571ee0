const guest = {
  loading: '보드를 여는 중',
  offline: {
    title: '보드를 열지 못했어요',
    detail: '인터넷 연결을 확인하고 다시 시도해 주세요.',
  },
  closed: {
    missing: {
      title: '보드를 찾을 수 없어요',
      detail: '보드가 삭제됐거나 링크가 잘렸을 수 있어요. 링크를 보내 준 분에게 확인해 주세요.',
    },
    deleted: { title: '삭제된 보드예요', detail: '링크를 보내 준 분에게 복원해 달라고 요청해 주세요.' },
    expired: { title: '만료된 링크예요', detail: '링크를 보내 준 분에게 기간을 늘려 달라고 요청해 주세요.' },
    revoked: { title: '취소된 링크예요', detail: '링크를 보내 준 분에게 새 링크를 요청해 주세요.' },
    paused: { title: '지금은 볼 수 없는 보드예요', detail: '공유가 꺼져 있어요. 나중에 다시 열어 주세요.' },
    full: { title: '보드에 자리가 없어요', detail: '이 링크로 들어온 게스트가 가득 찼어요. 잠시 뒤 다시 열어 주세요.' },
  },
  invited: { view: '보드 보기', edit: '보드에 참여하기' },
  nameDetail: '보드에 있는 사람들에게 이 이름이 보여요.',
  passwordDetail: '이 보드를 열려면 비밀번호가 필요해요.',
  newPasswordDetail: '링크의 비밀번호가 바뀌었어요. 링크를 보낸 분에게 문의해 주세요.',
  name: '이름',
  password: '비밀번호',
  wrongPassword: '비밀번호가 맞지 않아요.',
  tooManyAttempts: '비밀번호를 너무 많이 틀렸어요. 15분 뒤 다시 시도해 주세요.',
  enter: '보드 열기',
  state: {
    viewOnly: '보기 전용',
    saved: '저장됨',
    saving: '저장 중',
    reconnecting: '다시 연결하는 중',
  },
  noPreview: '프로젝트에 참여한 사람만 볼 수 있어요.',
  unfinishedImage: '만드는 중인 이미지예요',
  noFiles: '게스트는 이미지와 파일을 추가할 수 없어요.',
  editsLost: '마지막 변경 내용을 저장하지 못했어요. 보드를 확인하고 다시 입력해 주세요.',
  editsWaiting: '마지막 변경 내용은 아직 이 창에만 있어요. 창을 닫지 마세요.',
  editsWithoutBoard: '마지막 변경 내용은 저장하지 못했어요.',
};

export default guest;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    guest: typeof guest;
  }
}
