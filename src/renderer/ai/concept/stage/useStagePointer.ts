/** Handles clicks and drags on the canvas: furniture, surfaces, windows, and the direction of the camera. */
import { type RefObject, useEffect, useRef } from 'react';
import { spaceOf } from '../brief/conceptBrief.ts';
import { bottomOf } from '../furniture/mockups.ts';
import { snapMove } from '../furniture/moving.ts';
import { cameraStepLength, GATE_ANGLE, moveCamera } from '../room/camera.ts';
import type { Hit, RoomScene } from '../scene/roomScene.ts';
import type { ConceptEditor, StepId } from '../useConceptEditor.ts';

/** The kind of object that can be selected in each step. */
const SELECTED: Partial<Record<StepId, Hit['kind']>> = {
  room: 'opening',
  surfaceInput: 'surface',
  furniture: 'furniture',
};
/**
 * Movement in pixels up to which a press still counts as a click. Dragging and selecting share
 * this limit.
 */
const CLICK_PX = 4;
/**
 * Multiplied by the wheel delta and the step length of the space: a delta of 100 gives 0.15 step
 * lengths.
 */
const WHEEL_METERS = 0.0015;

/**
 * A press takes one of three paths: it drags the piece under the pointer, turns the camera, or
 * waits for the release to select something. The first two go through `follow`, which takes the
 * pointer for itself. The third leaves the event to the other listeners.
 */
export function useStagePointer(
  scene: RoomScene | null,
  canvas: RefObject<HTMLCanvasElement | null>,
  editor: ConceptEditor,
): void {
  // Each movement changes the brief and can cause a render. Thanks to the ref, the effect doesn't
  // depend on the editor, so its listeners stay in place during a drag.
  const newest = useRef(editor);
  newest.current = editor;

  useEffect(() => {
    const element = canvas.current;
    if (!scene || !element) return;

    function press(event: PointerEvent): void {
      if (!scene || event.button !== 0) return;
      const { step, view, current } = newest.current;
      const found = scene.pick(event);
      // Objects of another kind are ignored, so that a pendant lamp or a wall can't be selected by accident.
      const hit = found?.kind === SELECTED[step] ? found : null;
      const mockup = hit?.kind === 'furniture' ? current().furnitureMockups.find(({ id }) => id === hit.id) : undefined;
      const gesture = crypto.randomUUID();
      if (mockup) {
        newest.current.select({ kind: 'furniture', id: mockup.id });
        // The pointer is followed on a level plane at the bottom of the piece. On the floor plane,
        // a raised piece would not keep up with the pointer in a tilted view.
        const height = bottomOf(mockup, current().dimensions);
        const start = scene.groundAt(event, height);
        follow(event, (moved) => {
          const ground = scene.groundAt(moved, height);
          // There is no position if the pointer misses the plane, and the piece then stays where
          // it is.
          if (!start || !ground) return;
          const { furnitureMockups, dimensions } = current();
          // Starts from the position at the press and not from the last snapped one. Small
          // movements therefore add up, and the piece can leave a line that it has snapped to.
          const wanted = { ...mockup, x: mockup.x + ground[0] - start[0], z: mockup.z + ground[2] - start[2] };
          const { mockup: placed, guides } = snapMove(wanted, furnitureMockups, dimensions);
          newest.current.showGuides(guides);
          const others = furnitureMockups.map((each) =>
            each.id === placed.id ? { ...each, x: placed.x, z: placed.z } : each,
          );
          newest.current.change({ furnitureMockups: others }, gesture);
        });
        return;
      }
      if (view === 'camera' && step === 'camera') {
        const { cameraControls } = current();
        // Spreads the angle over the longer side of the canvas: on a canvas of 1000 × 600,
        // dragging by 100 pixels turns the camera by a tenth of `GATE_ANGLE`, in radians.
        const perPixel = (GATE_ANGLE * Math.PI) / 180 / Math.max(element?.clientWidth ?? 1, element?.clientHeight ?? 1);
        follow(event, ({ clientX }) => {
          const yaw = cameraControls.yaw - (clientX - event.clientX) * perPixel;
          newest.current.change({ cameraControls: { ...cameraControls, yaw } }, gesture);
        });
        return;
      }
      // Dragging rotates the view, so only a click selects something.
      const release = (up: PointerEvent) => {
        removeEventListener('pointerup', release);
        if (Math.hypot(up.clientX - event.clientX, up.clientY - event.clientY) > CLICK_PX) return;
        // A click on nothing suitable passes null and so clears the selection. Steps without an
        // entry in `SELECTED` leave it as it is.
        if (SELECTED[step]) newest.current.select(hit);
      };
      addEventListener('pointerup', release);
    }

    /** Captures the pointer, so that the controls don't rotate the view at the same time. */
    function follow(start: PointerEvent, move: (event: PointerEvent) => void): void {
      // This only works because `press` listens in the capture phase and so runs before the
      // bubbling listeners on the canvas.
      start.stopImmediatePropagation();
      element?.focus();
      element?.setPointerCapture(start.pointerId);
      let isDrag = false;
      const moveIfDragged = (event: PointerEvent) => {
        // The mouse often moves a little during a click. A selected sofa would snap to the wall beside it.
        isDrag ||= Math.hypot(event.clientX - start.clientX, event.clientY - start.clientY) > CLICK_PX;
        if (isDrag) move(event);
      };
      // Runs after a cancelled pointer too, so that no guides stay visible and no movement
      // listener is left behind.
      const stop = () => {
        newest.current.showGuides([]);
        element?.removeEventListener('pointermove', moveIfDragged);
        element?.removeEventListener('pointerup', stop);
        element?.removeEventListener('pointercancel', stop);
      };
      element?.addEventListener('pointermove', moveIfDragged);
      element?.addEventListener('pointerup', stop);
      element?.addEventListener('pointercancel', stop);
    }

    function roll(event: WheelEvent): void {
      const { step, view, current, change } = newest.current;
      // In other views and steps, the wheel event keeps its normal effect.
      if (view !== 'camera' || step !== 'camera') return;
      event.preventDefault();
      const space = spaceOf(current());
      const { cameraControls } = current();
      // Scrolling down gives a positive delta, so the minus sign moves the camera back.
      const moved = moveCamera(space, cameraControls, {
        forward: -event.deltaY * WHEEL_METERS * cameraStepLength(space),
      });
      change({ cameraControls: { ...cameraControls, ...moved } }, 'wheel');
    }

    element.addEventListener('pointerdown', press, { capture: true });
    // `preventDefault` has no effect in a passive listener, and the page would scroll along.
    element.addEventListener('wheel', roll, { passive: false });
    return () => {
      element.removeEventListener('pointerdown', press, { capture: true });
      element.removeEventListener('wheel', roll);
    };
  }, [scene, canvas]);
}
