import type { English } from '../english.ts';
import type korean from '../ko/help.ts';

const help: English<typeof korean> = {
  settings: {
    rowTitle: 'Tips',
    restart: 'Show again',
  },
  tips: {
    'first-project': 'Each new project opens with a board for your photos and materials.',
    'board-tools': 'Use the tools on the left to write, draw and add images.',
    'board-saving': 'Boards are saved automatically. Check the status here.',
    folders: 'Use folders to organize projects by site or client.',
    'more-boards': 'A project can have more than one board.',
  },
  understood: 'Got it',
  noMore: 'Turn off tips',
};

export default help;
