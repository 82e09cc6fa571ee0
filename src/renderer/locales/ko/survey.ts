const survey = {
  progress: '{{step}}/{{steps}}',
  skip: '건너뛰기',
  back: '이전',
  next: '다음',
  finish: '완료',
  notSaved: '설문 답변을 저장하지 못했어요.',
  role: {
    question: '어떤 일을 하시나요?',
    options: {
      interior_design: '인테리어 디자인',
      architecture: '건축',
      construction: '시공',
      product_planning: '제품 기획',
      student: '학생',
      home: '우리 집 꾸미기',
      other: '기타',
    },
  },
  teamSize: {
    question: '몇 명이 함께 일하나요?',
    options: {
      solo: '혼자',
      team_2_5: '2~5명',
      team_6_20: '6~20명',
      team_21_plus: '21명 이상',
    },
  },
  goals: {
    question: '무엇을 하고 싶으세요?',
    hint: '최대 {{count}}개',
    options: {
      image_generation: '이미지 만들기',
      collab_board: '보드에서 협업하기',
      vr_publishing: 'VR 투어 만들기',
      project_management: '프로젝트 관리',
      material_simulation: '자재 시뮬레이션',
      ai_video: 'AI 영상 만들기',
    },
  },
  source: {
    question: '어디에서 알게 되셨나요?',
    options: {
      instagram: 'Instagram',
      referral: '지인 추천',
      partner: '협력사',
      search: '검색',
      youtube: 'YouTube',
      ads: '광고',
      school_event: '학교나 행사',
      other: '기타',
    },
  },
};

export default survey;

declare module 'i18next' {
  interface ResourceNamespaceMap {
    survey: typeof survey;
  }
}
