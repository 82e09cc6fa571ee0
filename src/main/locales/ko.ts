/** The texts of the main process: native dialogs, and messages from before the first window opens. */
export const korean = {
  cancel: '취소',
  ok: '확인',
  startup: {
    title: 'Tarvex board 시작 오류',
    message: '앱을 시작하지 못했습니다.',
    code: '문의하실 때 알려 주세요: ',
    unknown: '앱을 다시 실행해도 같은 문제가 생기면 설치 파일을 다시 받아 주세요.',
    diskFull: '디스크에 남은 공간이 없습니다. 공간을 확보한 뒤 다시 실행해 주세요.',
    notWritable: '이 컴퓨터의 데이터 폴더에 쓸 수 없습니다. 폴더 권한과 디스크 상태를 확인해 주세요.',
    browserMissing: 'Chromium, Google Chrome, Microsoft Edge 중 하나가 필요합니다. 설치한 뒤 다시 실행해 주세요.',
    browserIsSnap:
      'Snap으로 설치한 Chromium은 앱의 파일을 읽을 수 없습니다. Google Chrome이나 Microsoft Edge를 설치한 뒤 다시 실행해 주세요.',
    browserFailed:
      '창을 표시하는 브라우저가 시작되지 않았습니다. 브라우저를 업데이트하거나 다시 설치한 뒤 실행해 주세요.',
    displayMissing: '창을 열 수 있는 그래픽 화면이 없습니다. 데스크톱에 로그인한 뒤 다시 실행해 주세요.',
    notResponding: '이미 실행 중인 앱이 응답하지 않습니다. 작업 관리자에서 종료한 뒤 다시 실행해 주세요.',
    stillQuitting:
      '이전에 연 앱이 아직 종료되지 않았습니다. 열려 있는 안내 창이 있으면 닫고, 잠시 뒤 다시 실행해 주세요.',
  },
  frozen: {
    message: '이미 실행 중인 앱이 응답하지 않습니다.',
    detail:
      '잠시 기다리면 다시 응답할 수도 있습니다. 강제로 종료하면 마지막으로 저장한 뒤의 변경은 사라질 수 있습니다.',
    forceQuit: '강제 종료 후 다시 시작',
  },
  database: {
    damaged: '이 컴퓨터에 저장된 데이터가 손상되어 열 수 없어요',
    missing: '이 컴퓨터에 저장된 데이터 파일을 찾을 수 없어요',
    shared: '프로젝트와 보드, AI 기록은 서버에 있어 그대로예요. 내 라이브러리 목록은 이 컴퓨터에만 있어요.',
    copy: (time: string) =>
      `복사본으로 시작: 라이브러리가 ${time} 상태로 돌아가요. 그 뒤에 추가한 항목은 보이지 않아요.`,
    empty: '비우고 시작: 라이브러리가 비어 있는 상태로 시작해요.',
    kept: (folder: string) => `손상된 파일은 지우지 않고 여기에 남겨 둬요: ${folder}`,
    buttons: { copy: '복사본으로 시작', empty: '비우고 시작', quit: '종료' },
  },
  signInLink: {
    signIn: { question: (email: string) => `${email || '다른'} 계정으로 로그인할까요?`, answer: '로그인' },
    password: { question: (email: string) => `${email} 계정의 비밀번호를 바꿀까요?`, answer: '비밀번호 바꾸기' },
    leavesWork:
      '지금 쓰던 계정과 다른 계정이에요. 열려 있는 작업이 닫히고, 아직 저장되지 않은 작업은 사라질 수 있어요.',
    warning: '이 컴퓨터에서 요청하지 않은 링크예요. 내 계정이 아니면 취소해 주세요.',
  },
  uploads: {
    message: (count: number) => `파일 ${count}개를 올리는 중입니다.`,
    detail: '닫으면 멈추고, 다음에 열 때 이어서 올립니다.',
    buttons: ['계속 올리기', '닫기'],
  },
  libraryDownloads: {
    message: (count: number) => `파일 ${count}개를 다운로드하는 중입니다.`,
    detail: '지금 닫으면 처음부터 다시 다운로드해야 합니다.',
    buttons: ['계속 다운로드', '그래도 닫기'],
  },
  libraryFiles: {
    message: '라이브러리에 파일을 추가하는 중입니다.',
    detail: '지금 닫으면 남은 파일은 추가되지 않습니다.',
    buttons: ['계속 추가하기', '그래도 닫기'],
  },
  vrBuilder: {
    unsaved: {
      title: 'VR 저장 확인',
      message: '저장 완료를 아직 확인하지 못했습니다.',
      detail: '작업 창을 유지합니다. 저장 상태를 확인한 뒤 다시 닫아주세요.',
      buttons: ['확인'],
    },
    files: (count: number) => `파일 ${count}개를 투어에 추가하는 중입니다.`,
    exporting: '투어를 내보내거나 복원하는 중입니다.',
    publishing: '투어를 공개하는 중입니다.',
    unfinished: { title: 'VR 빌더', detail: '닫으면 끝나지 않은 작업은 취소됩니다.', buttons: ['계속하기', '닫기'] },
  },
  office: {
    uploaded: '열려 있는 문서 창의 저장한 내용을 프로젝트에 올렸습니다.',
    kept: '열려 있는 문서 창의 저장한 내용을 모두 올리지는 못했습니다. 올리지 못한 내용은 이 컴퓨터에 남아 있습니다.',
    signedOut: '열려 있는 문서는 로그아웃한 뒤에는 프로젝트에 저장되지 않습니다.',
    signedOutDetail: '문서 창에서 저장한 내용은 이 폴더에 남습니다.',
    detail: '앱을 닫은 뒤 문서 창에서 저장한 내용은 올라가지 않고 이 폴더에만 남습니다.',
    filters: { document: '한글·Word 문서', sheet: '엑셀·CSV·ODS 파일', slides: 'PowerPoint 파일' },
  },
  downloads: { chooseOther: '그 위치에 저장하지 못했습니다. 다른 이름이나 폴더를 선택해 주세요.' },
  sketchUpPlugin: {
    save: 'tarvexbrd SketchUp 플러그인 저장',
    missing: (path: string) => `플러그인 파일을 찾을 수 없습니다: ${path}`,
  },
};
