import { Trash2 } from 'lucide-react';
import { useState } from 'react';
import { IconButton } from '../../ui/index.ts';
import { type Restorable, TrashDialog, type TrashDialogProps } from './TrashDialog.tsx';

/** Opens the list of deleted items. Each section of a project has one beside its "New" button. */
export function TrashButton<Item extends Restorable>(props: Omit<TrashDialogProps<Item>, 'onClose'>) {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <IconButton icon={Trash2} label={props.texts.title} onClick={() => setOpen(true)} />
      {isOpen && <TrashDialog {...props} onClose={() => setOpen(false)} />}
    </>
  );
}
