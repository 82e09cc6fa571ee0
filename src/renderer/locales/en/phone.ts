import type { English } from '../english.ts';
import type korean from '../ko/phone.ts';

const phone: English<typeof korean> = {
  spaces: 'Spaces',
  allSpaces: 'All',
  photos: {
    send: 'Send photos',
    sendCount_one: 'Send {{count}} photo',
    sendCount_other: 'Send {{count}} photos',
    where: 'Which project should they go to?',
    noProject: 'There’s no project that you can edit.',
    sending_one: 'Sending {{count}} photo',
    sending_other: 'Sending {{count}} photos',
    sent_one: 'Sent {{count}} photo.',
    sent_other: 'Sent {{count}} photos.',
    failed_one: 'Couldn’t send {{count}} photo',
    failed_other: 'Couldn’t send {{count}} photos',
    tooLarge_one: 'Left out {{count}} file that’s too large.',
    tooLarge_other: 'Left out {{count}} files that are too large.',
    notSupported_one: 'Left out {{count}} file that isn’t supported.',
    notSupported_other: 'Left out {{count}} files that aren’t supported.',
    arrived_one: 'Added {{count}} photo from your phone.',
    arrived_other: 'Added {{count}} photos from your phone.',
    showArrived: 'Show',
    empty: 'No photos from a phone yet',
    day: '{{month}}/{{day}}',
    show: 'Show {{name}}',
  },
  board: {
    bar: 'Board tools',
    add: 'Add',
    draw: 'Draw',
    photos: 'Photos',
    fit: 'Fit',
    more: 'More',
    done: 'Done',
    place: 'Add to board',
    tapToPlace: 'Tap a place on the board.',
    online: 'Online materials',
    link: 'Link',
    linkAddress: 'Web address',
    linkInvalid: 'Enter a web address that starts with https://.',
  },
};

export default phone;
