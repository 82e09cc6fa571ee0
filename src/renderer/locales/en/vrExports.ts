import type { English } from '../english.ts';
import type korean from '../ko/vrExports.ts';

const vrExports: English<typeof korean> = {
  export: 'Export',
  zip: 'Offline tour (ZIP)',
  backup: 'Backup file',
  restore: 'Restore a backup',
  running: {
    zip: 'Exporting “{{name}}”',
    backup: 'Backing up “{{name}}”',
    restore: 'Restoring the backup',
  },
  done: {
    zip: 'Tour exported',
    zipDetail: 'Unpack {{file}} and open index.html. The tour works without an internet connection.',
    backup: 'Tour backed up',
    backupDetail: '{{file}}',
    restore: 'Tour restored',
    restoreDetail: 'You’ll find it in your list of tours.',
  },
  showFile: 'Show in folder',
  failed: {
    zip: 'Couldn’t export the tour',
    backup: 'Couldn’t back up the tour',
    restore: 'Couldn’t restore the backup',
  },
  failures: {
    exists: 'A file with this name already exists. Choose another name.',
    changed: 'The file that you wanted to replace changed in the meantime. Try again.',
    busy: 'An export is already running. Try again once it’s done.',
    missingFile: 'A file of this tour is missing on this computer.',
    damagedFile: 'A file of this tour is damaged.',
    diskSpace: 'This computer’s disk is full. Free up some space and try again.',
    denied: 'Can’t save here. Choose another folder.',
    keptAsOwn: 'The tour couldn’t be added to the team. You’ll find it in “My tours”.',
    badBackup: 'This file is damaged or isn’t a backup of a VR tour.',
  },
};

export default vrExports;
