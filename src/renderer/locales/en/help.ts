import type korean from '../ko/help.ts';

const help: typeof korean = {
  settings: {
    rowTitle: 'Help guide',
    restart: 'Start again',
  },
  tips: {
    'first-project': 'A new project opens its board right away, ready for your photos and materials.',
    'board-tools': 'Write, draw and pin pictures with the tools on the left.',
    'board-saving': 'Boards save themselves. Here you see how it stands.',
    folders: 'Make folders to sort your projects by site or client.',
    'more-boards': 'A project can hold several boards.',
  },
  understood: 'Got it',
  noMore: 'No more tips',
};

export default help;
