import type korean from '../ko/help.ts';

const help: typeof korean = {
  settings: {
    rowTitle: 'Help guide',
    restart: 'Start again',
  },
};

export default help;
