const phone = {
  spaces: '공간',
  allSpaces: '전체',
  photos: {
    send: '사진 보내기',
    sendCount_other: '사진 {{count}}장 보내기',
    where: '어느 프로젝트로 보낼까요?',
    noProject: '편집할 수 있는 프로젝트가 없어요.',
    sending_other: '사진 {{count}}장을 보내는 중',
    sent_other: '사진 {{count}}장을 보냈어요.',
    sentTo_other: '사진 {{count}}장을 ‘{{name}}’ 보드로 보냈어요.',
    failed_other: '사진 {{count}}장을 보내지 못했어요',
    tooLarge_other: '{{count}}개는 너무 커서 뺐어요.',
    notSupported_other: '{{count}}개는 지원하지 않는 파일이라 뺐어요.',
    videoLimit: '동영상은 {{MAX_ASSET_BYTES, size}}까지 보낼 수 있어요.',
    videosElsewhere: '동영상은 팀 프로젝트와 공유받은 프로젝트에만 보낼 수 있어요.',
    boardInUse: '이 프로젝트의 다른 보드를 아직 저장하고 있어요. 잠시 뒤 다시 시도해 주세요.',
    projectGone: '프로젝트가 삭제됐거나 접근 권한이 없어졌어요. 휴지통에 있다면 복원한 뒤 다시 시도해 주세요.',
    arrived_other: '휴대폰에서 보낸 사진 {{count}}장이 추가됐어요.',
    showArrived: '보기',
    empty: '아직 휴대폰에서 보낸 사진이 없어요',
    day: '{{month}}월 {{day}}일',
    show: '{{name}} 보기',
  },
  files: {
    sendCount_other: '파일 {{count}}개 보내기',
    sending_other: '파일 {{count}}개를 보내는 중',
    sent_other: '파일 {{count}}개를 보냈어요.',
    sentTo_other: '파일 {{count}}개를 ‘{{name}}’ 보드로 보냈어요.',
    failed_other: '파일 {{count}}개를 보내지 못했어요',
  },
  board: {
    bar: '보드 도구',
    add: '추가',
    draw: '그리기',
    photos: '사진',
    fit: '전체 보기',
    more: '더 보기',
    done: '완료',
    place: '보드에 추가',
    tapToPlace: '보드에서 원하는 곳을 탭하세요.',
    online: '온라인 자재',
    link: '링크',
    linkAddress: '웹 주소',
    linkInvalid: 'https://로 시작하는 웹 주소를 입력해 주세요.',
  },
};

export default phone;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    phone: typeof phone;
  }
}
