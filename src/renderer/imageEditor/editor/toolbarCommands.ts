/** The toolbar buttons that run a command, by id. All other ids select the tool with that name. */
import type { ToolId } from '../tools/toolList.ts';
import type { ImageEditor } from './imageEditor.ts';

export type ToolbarCommand =
  'undo' | 'redo' | 'imageLoad' | 'foreground' | 'background' | 'swapColors' | 'resetColors' | ToolId;

export interface ToolbarInputs {
  openColor: (which: 'foreground' | 'background') => void;
  /** Opens the picture picker beside the button. */
  pickPicture: (button: DOMRect | null) => void;
}

export function runToolbarCommand(
  editor: ImageEditor,
  id: ToolbarCommand,
  event: { currentTarget: EventTarget | null } | null,
  { openColor, pickPicture }: ToolbarInputs,
): void {
  const { foreground, background } = editor.doc();
  const button = event?.currentTarget instanceof Element ? event.currentTarget.getBoundingClientRect() : null;
  if (id === 'undo' || id === 'redo') editor.document[id]();
  else if (id === 'imageLoad') pickPicture(button);
  else if (id === 'foreground' || id === 'background') openColor(id);
  else if (id === 'swapColors') editor.setColors({ foreground: background, background: foreground });
  else if (id === 'resetColors') editor.setColors({ foreground: '#000000', background: '#ffffff' });
  else editor.chooseTool(id);
}
