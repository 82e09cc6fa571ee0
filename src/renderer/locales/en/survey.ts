import type korean from '../ko/survey.ts';

const survey: typeof korean = {
  progress: 'Question {{step}} of {{steps}}',
  skip: 'Skip',
  back: 'Back',
  next: 'Next',
  finish: 'Done',
  notSaved: 'Your answers could not be saved.',
  role: {
    question: 'What do you do?',
    options: {
      interior_design: 'Interior design',
      architecture: 'Architecture',
      construction: 'Construction',
      product_planning: 'Product planning',
      student: 'I am a student',
      home: 'My own home',
      other: 'Something else',
    },
  },
  teamSize: {
    question: 'How many of you work together?',
    options: {
      solo: 'Just me',
      team_2_5: '2 to 5',
      team_6_20: '6 to 20',
      team_21_plus: '21 or more',
    },
  },
  goals: {
    question: 'What would you like to do?',
    hint: 'Choose up to {{count}}.',
    options: {
      image_generation: 'Create pictures',
      collab_board: 'Work together on boards',
      vr_publishing: 'Publish VR tours',
      project_management: 'Manage projects',
      material_simulation: 'Try out materials',
      ai_video: 'Create videos with AI',
    },
  },
  source: {
    question: 'Where did you hear of us?',
    options: {
      instagram: 'Instagram',
      referral: 'Somebody told me',
      partner: 'A partner company',
      search: 'Search',
      youtube: 'YouTube',
      ads: 'An advertisement',
      school_event: 'School or an event',
      other: 'Somewhere else',
    },
  },
};

export default survey;
