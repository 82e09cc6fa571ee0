/** The texts for the options of a tour, used in the builder and on the visitor's page. */
import type { VR_GLOBAL_OPTION_PRESET_NAMES } from './constants/vrOptionConstants.ts';
import { VR_PROJECT_DEFAULT_FORM_CONFIG as FORM } from './constants/vrProjectConstants.ts';
import type {
  VrButtonsStyle,
  VrFontFamily,
  VrFormFieldKey,
  VrGlobalOptionSetRole,
  VrHotspotDesignKind,
  VrIndividualHotspotIconStyle,
  VrInfoHotspotIconStyle,
  VrInfoHotspotMediaType,
  VrLinkHotspotIcon,
  VrMenuAlign,
  VrMenuLayout,
  VrOverlayKey,
} from './model.ts';

/**
 * Each language has to fill this shape completely. The records are keyed by the unions of the
 * model, so a new value there doesn't compile until both languages have a text for it.
 */
export interface VrTexts {
  /**
   * The texts of a new lead form. They are stored in the tour, so their language is chosen when the form is first
   * turned on.
   */
  leadForm: { title: string; submitLabel: string; consentPurpose: string; consentLabel: string };
  /**
   * The labels of the lead form's fields, by the key of the field.
   */
  formFields: Record<VrFormFieldKey, string>;
  /**
   * The keys are the preset names themselves, which are Korean in both languages, and only the
   * value is translated. 공실, for example, is shown as "Unfurnished" in English. A name outside of
   * the presets has no entry here.
   */
  optionSetNames: Record<(typeof VR_GLOBAL_OPTION_PRESET_NAMES)[number], string>;
  /**
   * Tells whether one set of several is chosen or a set is switched by itself.
   */
  optionSetRoles: Record<VrGlobalOptionSetRole, string>;
  /**
   * `info` is also a key of `infoIcons`. Here it names the kind of hotspot, there one of the icons
   * for that kind.
   */
  hotspotKinds: Record<VrHotspotDesignKind, string>;
  linkIcons: Record<VrLinkHotspotIcon, string>;
  infoIcons: Record<VrInfoHotspotIconStyle, string>;
  individualIcons: Record<VrIndividualHotspotIconStyle, string>;
  /**
   * `text` is also a button style with a different wording, "Text only" instead of "Text", so the
   * two records can't be merged.
   */
  infoMediaTypes: Record<VrInfoHotspotMediaType, string>;
  /**
   * Names the parts that lie over the view. The buttons for groups and for toggles have separate
   * entries, in line with the two roles above.
   */
  overlays: Record<VrOverlayKey, string>;
  buttonStyles: Record<VrButtonsStyle, string>;
  menuLayouts: Record<VrMenuLayout, string>;
  menuAligns: Record<VrMenuAlign, string>;
  /**
   * The keys are the model's font values, not CSS family names. `system` and `serif` stand for a
   * kind of font, so their names are translated, while most of the others are proper names.
   */
  fontFamilies: Record<VrFontFamily, string>;
}

/**
 * The Korean lead form takes its title, button and consent label from the default form config, so
 * a change there also changes these texts. Only the purpose of the consent is written here. The
 * English form is independent of that config and has to be adapted by hand. `Readonly` protects
 * just the two language entries at compile time, not the texts inside them, and both languages
 * share the object with every importer.
 */
export const VR_TEXTS: Readonly<Record<'ko' | 'en', VrTexts>> = {
  ko: {
    leadForm: {
      title: FORM.title,
      submitLabel: FORM.submitLabel,
      consentPurpose: '상담 신청 확인과 답변, 방문 예약 안내',
      consentLabel: FORM.consent.label,
    },
    formFields: { name: '이름', phone: '전화번호', email: '이메일', message: '문의 내용' },
    optionSetNames: { 디스플레이: '디스플레이', 공실: '공실', '유상 옵션': '유상 옵션' },
    optionSetRoles: { group: '하나만 선택', toggle: '켜고 끄기' },
    hotspotKinds: { link: '이동', info: '정보', individual: '개별 옵션' },
    linkIcons: { arrow: '화살표', ring: '원형', door: '문', 'floor-arrow': '바닥 화살표' },
    infoIcons: { info: '정보', help: '물음표', pin: '핀' },
    individualIcons: { swap: '바꾸기', layers: '레이어', star: '별' },
    infoMediaTypes: { text: '글', image: '이미지', video: '동영상' },
    overlays: {
      globalGroupButtons: '선택 옵션 버튼',
      globalToggleButtons: '전환 옵션 버튼',
      minimap: '미니맵',
      viewControls: '화면 조작 버튼',
      notice: '안내문',
      menu: '메뉴',
      leadFab: '상담 신청 버튼',
    },
    buttonStyles: { pill: '둥근 버튼', boxed: '네모 버튼', text: '글자만' },
    menuLayouts: { dropdown: '드롭다운', inline: '한 줄', thumbnail: '미리보기 이미지' },
    menuAligns: { left: '왼쪽', center: '가운데', right: '오른쪽' },
    fontFamilies: {
      pretendard: '프리텐다드',
      system: '시스템 글꼴',
      serif: '명조',
      'noto-sans-kr': 'Noto Sans KR',
      'nanum-gothic': '나눔고딕',
      'nanum-myeongjo': '나눔명조',
      'gowun-dodum': '고운돋움',
      'ibm-plex-sans-kr': 'IBM Plex Sans KR',
    },
  },
  en: {
    leadForm: {
      title: 'Request a consultation',
      submitLabel: 'Send',
      consentPurpose: 'To confirm and answer the request and to arrange a visit',
      consentLabel: 'I agree to the collection and use of my personal data.',
    },
    formFields: { name: 'Name', phone: 'Phone', email: 'Email', message: 'Message' },
    optionSetNames: { 디스플레이: 'Furnished', 공실: 'Unfurnished', '유상 옵션': 'Paid options' },
    optionSetRoles: { group: 'One of several', toggle: 'On and off' },
    hotspotKinds: { link: 'Link', info: 'Information', individual: 'Scene option' },
    linkIcons: { arrow: 'Arrow', ring: 'Ring', door: 'Door', 'floor-arrow': 'Arrow on the floor' },
    infoIcons: { info: 'Information', help: 'Question mark', pin: 'Pin' },
    individualIcons: { swap: 'Swap', layers: 'Layers', star: 'Star' },
    infoMediaTypes: { text: 'Text', image: 'Image', video: 'Video' },
    overlays: {
      globalGroupButtons: 'Option buttons',
      globalToggleButtons: 'On/off option buttons',
      minimap: 'Minimap',
      viewControls: 'View controls',
      notice: 'Notice',
      menu: 'Menu',
      leadFab: 'Consultation button',
    },
    buttonStyles: { pill: 'Rounded', boxed: 'Square', text: 'Text only' },
    menuLayouts: { dropdown: 'Drop-down', inline: 'One line', thumbnail: 'Pictures' },
    menuAligns: { left: 'Left', center: 'Center', right: 'Right' },
    fontFamilies: {
      pretendard: 'Pretendard',
      system: 'System font',
      serif: 'Serif',
      'noto-sans-kr': 'Noto Sans KR',
      'nanum-gothic': 'Nanum Gothic',
      'nanum-myeongjo': 'Nanum Myeongjo',
      'gowun-dodum': 'Gowun Dodum',
      'ibm-plex-sans-kr': 'IBM Plex Sans KR',
    },
  },
};
