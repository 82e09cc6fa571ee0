/** Moves the selected furniture or the camera with the keyboard. */
import { useEffect, useRef } from 'react';
import { needsKey } from '../../../board/keyboard/isEditableTarget.ts';
import { matchesShortcut } from '../../../board/keyboard/shortcuts.ts';
import { spaceOf } from '../brief/conceptBrief.ts';
import { changeMockup, copyMockup, removeMockup } from '../furniture/furnitureEdits.ts';
import { furnitureKind } from '../furniture/kinds.ts';
import { normalizeYaw } from '../furniture/mockups.ts';
import { warnOfFullRoom } from '../furniture/warnOfFullRoom.ts';
import { type CameraMove, cameraStepLength, moveCamera } from '../room/camera.ts';
import type { ConceptEditor } from '../useConceptEditor.ts';

/**
 * Turns key presses into changes of the brief. A single listener on the window looks at the step
 * and the selection to decide whether a key moves a piece, moves the camera or deletes an opening.
 * Handled keys are kept from the browser and from the rest of the page, and other keys pass
 * through untouched. `walk` is also used by the buttons of the camera step.
 */
const STEP_M = 0.1;
const FINE_STEP_M = 0.01;
const TURN = 15;
const LIFT_MM = 50;

/** The directions along x and z, as seen from the camera. */
const ARROWS: Readonly<Record<string, readonly [number, number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/**
 * This also decides which keys count as camera keys: a key without an entry gives undefined, and
 * `press` lets it pass.
 */
const CAMERA_KEYS: Readonly<Record<string, CameraMove>> = {
  ArrowUp: { forward: 1 },
  ArrowDown: { forward: -1 },
  ArrowLeft: { right: -1 },
  ArrowRight: { right: 1 },
  PageUp: { up: 1 },
  PageDown: { up: -1 },
};

/**
 * The keys work everywhere on the page except in text fields, because the focus is still in the catalog after a piece
 * was added.
 */
export function useStageKeys(editor: ConceptEditor): void {
  // The listener is registered once, so it reads the editor of the last render through this ref.
  // With the parameter itself, it would keep the editor of the first render.
  const newest = useRef(editor);
  newest.current = editor;
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      const { target, key, shiftKey, ctrlKey, metaKey } = event;
      // During text composition, keys belong to the input method. Combinations with Alt are left
      // to others.
      if (needsKey(target, key) || event.isComposing || event.altKey) return;
      const { step, selection } = newest.current;
      if (step === 'furniture' && selection?.kind === 'furniture') {
        if (!moveFurniture(event, newest.current, selection.id)) return;
      } else if (step === 'camera' && !ctrlKey && !metaKey && CAMERA_KEYS[key]) {
        walk(newest.current, CAMERA_KEYS[key], shiftKey ? FINE_STEP_M : STEP_M);
      } else if (step === 'room' && selection?.kind === 'opening' && (key === 'Delete' || key === 'Backspace')) {
        const { openings } = newest.current.current();
        newest.current.change({ openings: openings.filter(({ id }) => id !== selection.id) });
        // The deleted opening must not stay selected, because its id no longer exists in the
        // brief.
        newest.current.select(null);
      } else return;
      event.preventDefault();
      // Otherwise, the board behind the page would delete or move its own selection.
      event.stopPropagation();
    };
    // Capturing on the window comes before the listeners of the elements inside the page, so
    // stopping the event here keeps it from them.
    addEventListener('keydown', press, { capture: true });
    return () => removeEventListener('keydown', press, { capture: true });
  }, []);
}

/**
 * Reads the brief through `current()` at each call and adds the move to it. The distance grows
 * with the space: 0.1 with a step length of 2 moves the camera by 0.2.
 */
export function walk({ current, change }: ConceptEditor, move: CameraMove, meters: number): void {
  const space = spaceOf(current());
  const { cameraControls } = current();
  const { forward = 0, right = 0, up = 0 } = move;
  const distance = meters * cameraStepLength(space);
  const moved = moveCamera(space, cameraControls, {
    forward: forward * distance,
    right: right * distance,
    up: up * distance,
  });
  change({ cameraControls: { ...cameraControls, ...moved } }, 'walk');
}

/** Returns false if the key has no function here. */
function moveFurniture(event: KeyboardEvent, editor: ConceptEditor, id: string): boolean {
  const { key, shiftKey, ctrlKey, metaKey } = event;
  const brief = editor.current();
  const mockup = brief.furnitureMockups.find((each) => each.id === id);
  if (!mockup) return false;
  // The id is part of the gesture name, so moves of two different pieces have different names.
  const edit = (changes: Parameters<typeof changeMockup>[2], gesture: string) =>
    editor.change(changeMockup(brief, id, changes), `${gesture} ${id}`);
  const arrow = ARROWS[key];
  // With Ctrl or Cmd, only the shortcut for copying is handled. Returning false lets other
  // combinations through, and Ctrl with an arrow doesn't move the piece.
  if (ctrlKey || metaKey) {
    if (!matchesShortcut(event, 'Mod+D')) return false;
    const copied = copyMockup(brief, id);
    if (copied) {
      editor.change({ furnitureMockups: copied.furnitureMockups });
      editor.select({ kind: 'furniture', id: copied.id });
    } else warnOfFullRoom();
    // The key counts as handled even if there was no room for a copy, so that the browser doesn't
    // run its own shortcut.
    return true;
  }
  if (arrow) {
    const step = shiftKey ? FINE_STEP_M : STEP_M;
    edit({ x: mockup.x + arrow[0] * step, z: mockup.z + arrow[1] * step }, 'nudge');
  } else if (key === '[' || key === ']') {
    edit({ yaw: normalizeYaw(mockup.yaw + (key === '[' ? TURN : -TURN)) }, 'turn');
  } else if (key === 'PageUp' || key === 'PageDown') {
    // For a hanging piece, `liftMm` is the distance to the ceiling.
    const isFurther = (key === 'PageUp') !== (furnitureKind(mockup.kind).hangs === true);
    // PageUp raises both kinds: it adds 50 to the lift of a standing piece and takes 50 from the
    // ceiling distance of a hanging one. The lift stops at 0, so 30 with PageDown on a standing
    // piece gives 0 and not -20.
    edit({ liftMm: Math.max(0, mockup.liftMm + (isFurther ? LIFT_MM : -LIFT_MM)) }, 'lift');
  } else if (key === 'Delete' || key === 'Backspace') {
    editor.change(removeMockup(brief, id));
    editor.select(null);
  } else if (key === 'Escape') {
    editor.select(null);
  } else return false;
  return true;
}
