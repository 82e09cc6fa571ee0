import type { English } from '../english.ts';
import type korean from '../ko/activity.ts';

const activity: English<typeof korean> = {
  job: {
    preparingServerInputsMessage: 'Preparing the request',
    modelDownload: 'Downloading the model',
    working: 'Working on this computer',
    serverAcceptedMessage: 'Request received',
    serverQueuedMessage: 'In queue',
    runningMessage: 'Generating',
    saving: 'Saving',
  },
  download: {
    runningMessage: 'Saving',
    success: 'Saved',
    failed: 'Couldn’t save this',
    notWritable:
      'Couldn’t save there. If a file with this name is open in another program, close it and try again, or choose another place.',
    open: 'Open',
    notOpened: 'Couldn’t open the file. It may have been moved or deleted.',
  },
  print: {
    creatingPdf: 'Creating the PDF…',
    preparing: 'Preparing to print…',
  },
  others: 'Someone else is generating this',
  late: 'No result yet',
  lateDetail: 'The result will be added when the person who started it opens this board again.',
  lateTeamDetail: 'If it’s finished, you’ll find it under Generate > Created images.',
  lateGuestDetail: 'If it’s finished, team members will find it under Generate > Created images.',
  unsentDetail: 'The request wasn’t sent. The person who started it can try again.',
  unconfirmed: 'Not generated yet',
  unconfirmedDetail: 'We couldn’t confirm that the request arrived. Try again; the same request never runs twice.',
  failed: 'Generation failed',
  refused: 'Couldn’t start',
  remove: 'Remove',
  reword: 'Edit prompt',
  notCancelled: 'It’s almost done and can’t be canceled anymore.',
  undoneTooLate:
    'It has already started and can’t be canceled. You’ll find the result under Generate > Created images.',
  arrived: 'A new result was added to your board.',
  openBoard: 'Open board',
  boardLost:
    'The board for a new result can’t be opened anymore. You’ll find the result under Generate > Created images.',
  ready: 'Your result is ready.',
  openTool: 'Show',
  failures: {
    neverSent: 'It was interrupted. Try again; the same request never runs twice.',
    quota: 'All generations for this month have been used. For more, contact us under Support in your account.',
    beingChecked: 'The result is still being checked. It will appear under Generate > Created images.',
    offline: 'Can’t reach the server. Check your internet connection and try again.',
    source: 'Couldn’t read the source image. Try again once it has been uploaded.',
    pictureChanged: 'The image on the board has been cropped or replaced since. Save the result as a new image.',
    pictureGone:
      'The image has been deleted, moved or cropped since, so the edit wasn’t started. Select the image again.',
    shape: 'The selected AI model doesn’t support the shape of this image. Choose another model.',
    tooLarge: 'This image is too large for the selected AI model. Choose a smaller image.',
    prompt: 'Describe the scene you want to create.',
    boardDeleted: 'This board was deleted. Choose another one for the result.',
    readOnly: 'You can’t edit this board right now.',
    account: 'You’re signed in to a different account now. Try again.',
    serverBusy: 'The server has a problem right now. Try again in a few minutes.',
    notSetUp: 'AI tools aren’t available because no server is set up.',
    teamDisabled: 'AI tools are switched off for this team. Ask a team admin.',
    settings: 'The selected model doesn’t support these settings. Change them or choose another model.',
    noReferences: 'This model doesn’t support reference images. Remove them or choose another model.',
    tooManyReferences: 'There are too many reference images. Remove some of them.',
    tooManyAreas: 'There are too many areas. Remove some of them.',
    unreadable: 'This image can’t be opened. Choose another one.',
    signInAgain: 'Your session has expired. Sign in again, then try once more.',
    diskSpace: 'This computer’s disk is full. Free up some space and try again.',
    unknown: 'Something went wrong. If it keeps happening, contact support.',
  },
};

export default activity;
