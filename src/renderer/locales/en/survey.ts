import type { English } from '../english.ts';
import type korean from '../ko/survey.ts';

const survey: English<typeof korean> = {
  progress: '{{step}} of {{steps}}',
  skip: 'Skip',
  back: 'Back',
  next: 'Next',
  finish: 'Done',
  notSaved: 'Couldn’t save your answers.',
  role: {
    question: 'What do you do?',
    options: {
      interior_design: 'Interior design',
      architecture: 'Architecture',
      construction: 'Construction',
      product_planning: 'Product design',
      student: 'Student',
      home: 'Designing my own home',
      other: 'Other',
    },
  },
  teamSize: {
    question: 'How big is your team?',
    options: {
      solo: 'Just me',
      team_2_5: '2–5',
      team_6_20: '6–20',
      team_21_plus: '21+',
    },
  },
  goals: {
    question: 'What would you like to do?',
    hint: 'Choose up to {{count}}',
    options: {
      image_generation: 'Create images',
      collab_board: 'Collaborate on boards',
      vr_publishing: 'Publish VR tours',
      project_management: 'Manage projects',
      material_simulation: 'Try out materials',
      ai_video: 'Create AI videos',
    },
  },
  source: {
    question: 'How did you hear about us?',
    options: {
      instagram: 'Instagram',
      referral: 'Friend or colleague',
      partner: 'Partner company',
      search: 'Search engine',
      youtube: 'YouTube',
      ads: 'Ad',
      school_event: 'School or event',
      other: 'Other',
    },
  },
};

export default survey;
