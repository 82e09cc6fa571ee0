/** The texts of the viewer. They are not in the locale files, because exported tours run without the program. */
export interface ViewerTexts {
  start: string;
  scene: string;
  types: string;
  scenes: string;
  menu: string;
  map: string;
  close: string;
  turnLeft: string;
  turnRight: string;
  zoomIn: string;
  zoomOut: string;
  rotate: string;
  fullscreen: string;
  soundOn: string;
  soundOff: string;
  options: string;
  loading: string;
  noImage: string;
  /**
   * Separate from noImage, because useSceneImage sets hasFailed only when loading throws. A scene
   * without an image resets it to false.
   */
  imageFailed: string;
  noWebGl: string;
  retry: string;
  noScenes: string;
  /**
   * The Korean text brings its own colon and the English one has none, so code that appends a name
   * should not add another.
   */
  goTo: string;
  lead: {
    required: string;
    invalidEmail: string;
    consentNeeded: string;
    date: string;
    time: string;
    reservation: string;
    /** For forms that ask only for a time. */
    reservationToday: string;
    /**
     * resolveVrReservationAt returns null for a moment that is over and also for an unreadable
     * date, so null alone doesn't tell them apart.
     */
    past: string;
    /**
     * Both languages contain the placeholder {{days}}, which must be replaced by a number before
     * the text is shown. The type is a plain string, so the compiler doesn't notice a translation
     * that loses or misspells it.
     */
    retention: string;
    sent: string;
    failed: string;
  };
}

/**
 * A language added here stops VIEWER_TEXTS from compiling until it has an entry there.
 */
export type ViewerLanguage = 'ko' | 'en';

/**
 * ViewerTexts has no optional fields, so a text that is missing in either language is a compile
 * error. Readonly covers only the two language keys, not the texts below them, and all importers
 * share these objects.
 */
export const VIEWER_TEXTS: Readonly<Record<ViewerLanguage, ViewerTexts>> = {
  ko: {
    start: '둘러보기',
    scene: '장면',
    types: '타입',
    scenes: '장면',
    menu: '메뉴',
    map: '도면',
    close: '닫기',
    turnLeft: '왼쪽으로',
    turnRight: '오른쪽으로',
    zoomIn: '확대',
    zoomOut: '축소',
    rotate: '자동 회전',
    fullscreen: '전체 화면',
    soundOn: '소리 켜기',
    soundOff: '소리 끄기',
    options: '옵션',
    loading: '파노라마를 불러오는 중',
    noImage: '이 장면에는 아직 파노라마가 없어요.',
    imageFailed: '파노라마를 불러오지 못했어요.',
    noWebGl: '이 브라우저에서는 3D 화면을 볼 수 없어요. 브라우저를 업데이트하거나 설정에서 하드웨어 가속을 켜 주세요.',
    retry: '다시 시도',
    noScenes: '아직 장면이 없어요.',
    goTo: '이동:',
    lead: {
      required: '입력해 주세요.',
      invalidEmail: '이메일 주소를 확인해 주세요.',
      consentNeeded: '동의해야 신청할 수 있어요.',
      date: '희망 날짜',
      time: '희망 시간',
      reservation: '방문 예약',
      reservationToday: '오늘 방문 예약',
      past: '지금보다 뒤의 시간을 선택해 주세요.',
      retention: '보관 기간: {{days}}일',
      sent: '신청해 주셔서 감사해요.',
      failed: '보내지 못했어요. 잠시 뒤 다시 시도해 주세요.',
    },
  },
  en: {
    start: 'Start the tour',
    scene: 'Scene',
    types: 'Types',
    scenes: 'Scenes',
    menu: 'Menu',
    map: 'Floor plan',
    close: 'Close',
    turnLeft: 'Turn left',
    turnRight: 'Turn right',
    zoomIn: 'Zoom in',
    zoomOut: 'Zoom out',
    rotate: 'Rotate automatically',
    fullscreen: 'Full screen',
    soundOn: 'Turn sound on',
    soundOff: 'Turn sound off',
    options: 'Options',
    loading: 'Loading the panorama',
    noImage: 'This scene has no panorama yet.',
    imageFailed: 'Couldn’t load the panorama.',
    noWebGl: 'This browser can’t show 3D content. Update it, or turn on hardware acceleration in its settings.',
    retry: 'Try again',
    noScenes: 'There are no scenes yet.',
    goTo: 'Go to',
    lead: {
      required: 'Fill this in.',
      invalidEmail: 'Check the email address.',
      consentNeeded: 'Agree before you send the form.',
      date: 'Preferred date',
      time: 'Preferred time',
      reservation: 'Book a visit',
      reservationToday: 'Book a visit today',
      past: 'Choose a time in the future.',
      retention: 'Kept for {{days}} days',
      sent: 'Thank you. We’ve received your request.',
      failed: 'Couldn’t send the form. Try again in a moment.',
    },
  },
};
