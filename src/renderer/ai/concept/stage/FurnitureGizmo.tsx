/** Shows handles around the selected furniture for rotating, lifting and resizing it. */
import { useTranslation } from 'react-i18next';
import { changeMockup } from '../furniture/furnitureEdits.ts';
import { mockupGizmo } from '../furniture/gizmo.ts';
import { furnitureKind } from '../furniture/kinds.ts';
import { fitSide, type Mockup } from '../furniture/mockups.ts';
import { heightsBelow, snapLiftDrag, snapTurn } from '../furniture/moving.ts';
import type { Point3 } from '../room/roomShape.ts';
import { Handle } from './Handle.tsx';
import { type OverlayProps, pathOf, seenPoints } from './overlayPoints.ts';
import styles from './RoomStage.module.css';

/**
 * Draws the ring, the footprint and the handles of one piece, and turns drags on the handles into
 * edits of its mockup. `Handle` calls `resize`, `lift` or `turn` once at the press, and the
 * function that comes back handles the movements. That function keeps the mockup as it was at the
 * press, so a movement is computed from the start of the drag and not from the movement before it.
 * `edit` applies the result to the brief that `editor.current()` returns, with one gesture id for
 * the whole drag.
 */
const CORNERS = ['backLeft', 'backRight', 'frontRight', 'frontLeft'];

export function FurnitureGizmo({ scene, editor, mockup }: OverlayProps & { mockup: Mockup }) {
  const { t } = useTranslation('common');
  const { dimensions } = editor.brief;
  const { ring, knob, up, center, corners } = mockupGizmo(mockup, dimensions);
  const height = center[1];
  const edit = (changes: Partial<Mockup>, gesture: string) =>
    editor.change(changeMockup(editor.current(), mockup.id, changes), gesture);

  /** The opposite corner keeps its position. */
  function resize(index: number) {
    const gesture = crypto.randomUUID();
    // Opposite corners are two places apart in the list: dragging corner 1 keeps corner 3, and
    // dragging corner 3 keeps corner (3 + 2) % 4 = 1.
    const [fixed = center] = [corners[(index + 2) % 4]];
    const turn = (mockup.yaw * Math.PI) / 180;
    return (event: { clientX: number; clientY: number }) => {
      const ground = scene.groundAt(event, height);
      if (!ground) return;
      const [dx, dz] = [ground[0] - fixed[0], ground[2] - fixed[2]];
      // Turns the offset on the ground back into the piece's own width and depth directions. With
      // a yaw of 90°, a pointer at dx = 0 and dz = -2 gives across = 2 and along = 0, so it sets
      // the width.
      const across = dx * Math.cos(turn) - dz * Math.sin(turn);
      const along = dx * Math.sin(turn) + dz * Math.cos(turn);
      const [widthMm, depthMm] = [fitSide(Math.abs(across) * 1000), fitSide(Math.abs(along) * 1000)];
      // Half a side in metres, with the sign of the side on which the pointer is. The centre is
      // built from the fitted sizes and not from the pointer, because otherwise the fixed corner
      // would shift as soon as `fitSide` returns another size.
      const [halfX, halfZ] = [(Math.sign(across) * widthMm) / 2000, (Math.sign(along) * depthMm) / 2000];
      edit(
        {
          widthMm,
          depthMm,
          x: fixed[0] + halfX * Math.cos(turn) + halfZ * Math.sin(turn),
          z: fixed[2] - halfX * Math.sin(turn) + halfZ * Math.cos(turn),
        },
        gesture,
      );
    };
  }

  function lift({ clientX, clientY }: { clientX: number; clientY: number }) {
    const gesture = crypto.randomUUID();
    // One metre above the centre. The two projected points show in which direction and how far a
    // metre of height goes on the canvas.
    const above: Point3 = [center[0], center[1] + 1, center[2]];
    const [low, high] = [scene.project(center), scene.project(above)];
    const others = editor.current().furnitureMockups;
    return (event: { clientX: number; clientY: number }) => {
      if (!low || !high) return;
      const drag = [event.clientX - clientX, event.clientY - clientY] as const;
      const axis = [high[0] - low[0], high[1] - low[1]] as const;
      const bottomMm = snapLiftDrag(height, drag, axis, heightsBelow(mockup, others));
      if (bottomMm === null) return;
      const hangs = furnitureKind(mockup.kind).hangs;
      // The lift of a hanging piece is counted from the ceiling: in a room of 2.5 m, a piece 400
      // mm high with its bottom at 1800 mm gets 2500 - 400 - 1800 = 300.
      edit({ liftMm: hangs ? dimensions.heightM * 1000 - mockup.heightMm - bottomMm : bottomMm }, gesture);
    };
  }

  function turn() {
    const gesture = crypto.randomUUID();
    return (event: { clientX: number; clientY: number; altKey?: boolean }) => {
      const ground = scene.groundAt(event, height);
      if (!ground) return;
      // The angle starts at +z and grows towards +x, so a pointer straight along +x from the piece
      // gives 90.
      const degrees = (Math.atan2(ground[0] - mockup.x, ground[2] - mockup.z) * 180) / Math.PI;
      edit({ yaw: snapTurn(degrees, event.altKey === true) }, gesture);
    };
  }

  const text = (name: 'rotate' | 'liftHandle' | 'resize') => t(`conceptToImage.furniture.${name}`);
  return (
    <>
      <polygon className={styles.ring} points={pathOf(seenPoints(scene, ring))} />
      <polygon className={styles.footprint} points={pathOf(seenPoints(scene, corners))} />
      {corners.map((corner, index) => (
        <Handle
          key={CORNERS[index]}
          kind="resize"
          label={text('resize')}
          at={scene.project(corner)}
          onDrag={() => resize(index)}
        />
      ))}
      {editor.view !== 'plan' && (
        <Handle kind="lift" label={text('liftHandle')} at={scene.project(up)} onDrag={lift}>
          <path d="M0 4V-4M-3.5 -0.5L0 -4L3.5 -0.5" />
        </Handle>
      )}
      <Handle kind="turn" label={text('rotate')} at={scene.project(knob)} onDrag={turn}>
        <path d="M3.6 -1.6A4 4 0 1 0 4 1M4 -4V-1.4H1.4" />
      </Handle>
    </>
  );
}
