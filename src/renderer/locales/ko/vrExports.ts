const vrExports = {
  export: '내보내기',
  zip: '오프라인 투어 (ZIP)',
  backup: '백업 파일',
  restore: '백업에서 복원',
  running: {
    zip: '‘{{name}}’ 내보내는 중',
    backup: '‘{{name}}’ 백업하는 중',
    restore: '백업에서 복원하는 중',
  },
  done: {
    zip: '투어를 내보냈어요',
    zipDetail: '{{file}} 파일의 압축을 풀고 index.html을 열면 인터넷 없이도 볼 수 있어요.',
    backup: '투어를 백업했어요',
    backupDetail: '{{file}}',
    restore: '투어를 복원했어요',
    restoreDetail: '투어 목록에서 열 수 있어요.',
  },
  showFile: '폴더 열기',
  failed: {
    zip: '투어를 내보내지 못했어요',
    backup: '투어를 백업하지 못했어요',
    restore: '백업에서 복원하지 못했어요',
  },
  failures: {
    exists: '같은 이름의 파일이 이미 있어요. 다른 이름으로 저장해 주세요.',
    changed: '바꾸려던 파일이 그사이에 달라졌어요. 다시 시도해 주세요.',
    busy: '이미 내보내는 중이에요. 끝난 뒤 다시 시도해 주세요.',
    missingFile: '투어에 쓰인 파일 하나가 이 컴퓨터에 없어요.',
    damagedFile: '투어에 쓰인 파일 하나가 손상됐어요.',
    diskSpace: '디스크 공간이 부족해요. 공간을 확보한 뒤 다시 시도해 주세요.',
    denied: '이 위치에는 저장할 수 없어요. 다른 폴더를 선택해 주세요.',
    keptAsOwn: '팀에 추가하지 못했어요. 복원한 투어는 ‘내 투어’에 있어요.',
    badBackup: 'VR 투어 백업이 아니거나 손상된 파일이에요.',
  },
};

export default vrExports;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    vrExports: typeof vrExports;
  }
}
