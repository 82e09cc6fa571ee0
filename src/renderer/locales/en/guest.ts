import type { English } from '../english.ts';
import type korean from '../ko/guest.ts';

const guest: English<typeof korean> = {
  loading: 'Opening the board',
  offline: {
    title: 'Couldn’t open the board',
    detail: 'Check your internet connection and try again.',
  },
  closed: {
    missing: {
      title: 'Board not found',
      detail: 'It may have been deleted, or the link is incomplete. Ask the person who sent it.',
    },
    deleted: { title: 'This board was deleted', detail: 'Ask the person who sent the link to restore it.' },
    expired: { title: 'This link has expired', detail: 'Ask the person who sent it to extend it.' },
    revoked: { title: 'This link was revoked', detail: 'Ask the person who sent it for a new one.' },
    paused: { title: 'This board isn’t available right now', detail: 'Sharing is turned off. Try again later.' },
    full: { title: 'This board is full', detail: 'The link has reached its guest limit. Try again in a moment.' },
  },
  invited: { view: 'View board', edit: 'Join board' },
  nameDetail: 'People on the board will see this name.',
  passwordDetail: 'You need a password to open this board.',
  newPasswordDetail: 'This link has a new password. Ask the person who sent it.',
  name: 'Your name',
  password: 'Password',
  wrongPassword: 'Incorrect password.',
  tooManyAttempts: 'Too many incorrect passwords. Try again in 15 minutes.',
  enter: 'Open board',
  state: {
    viewOnly: 'View only',
    saved: 'Saved',
    saving: 'Saving',
    reconnecting: 'Reconnecting',
  },
  noPreview: 'Only members of the project can see this.',
  unfinishedImage: 'Image in progress',
  noFiles: 'Guests can’t add images or files.',
  editsLost: 'Your last changes couldn’t be saved. Check the board and make them again.',
  editsWaiting: 'Your last changes are only in this window. Keep it open.',
  editsWithoutBoard: 'Your last changes couldn’t be saved.',
};

export default guest;
