/** The overlay on the canvas: the outline of the selected surface, and the handles of the furniture and the camera. */
import { useEffect, useReducer } from 'react';
import type { Size } from '../../../../shared/board/model.ts';
import { spaceOf } from '../brief/conceptBrief.ts';
import type { Guide } from '../furniture/moving.ts';
import { surfacePolygonsOf } from '../room/capture.ts';
import { faceVertices3D, type Point3, type RoomDimensions } from '../room/roomShape.ts';
import { CameraMarker } from './CameraMarker.tsx';
import { FurnitureGizmo } from './FurnitureGizmo.tsx';
import { type OverlayProps, pathOf, seenPoints } from './overlayPoints.ts';
import styles from './RoomStage.module.css';

export function StageOverlay({ scene, editor, size }: OverlayProps & { size: Size }) {
  // The user can rotate the view without changing the brief, so the overlay also has to be redrawn in that case.
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => scene.onDraw(redraw), [scene]);
  const { step, selection, view, brief } = editor;
  const { width, height } = size;
  const mockup = brief.furnitureMockups.find(({ id }) => selection?.kind === 'furniture' && id === selection.id);
  const outline =
    selection?.kind !== 'surface'
      ? null
      : view === 'camera'
        ? surfacePolygonsOf(spaceOf(brief), brief.cameraControls, size)[selection.id]
        : seenPoints(scene, faceVertices3D(spaceOf(brief))[selection.id]);
  return (
    <svg aria-hidden className={styles.overlay} width={width} height={height} viewBox={`0 0 ${width} ${height}`}>
      {outline && <polygon className={styles.outline} points={pathOf(outline)} />}
      {editor.guides.map((guide) => (
        <polyline
          key={guide.axis}
          className={styles.guide}
          points={pathOf(seenPoints(scene, guideLine(guide, brief.dimensions)))}
        />
      ))}
      {step === 'furniture' && mockup && <FurnitureGizmo scene={scene} editor={editor} mockup={mockup} />}
      {step === 'camera' && view !== 'camera' && <CameraMarker scene={scene} editor={editor} />}
    </svg>
  );
}

/** Returns a line on the floor from wall to wall. */
function guideLine({ axis, at }: Guide, room: RoomDimensions): Point3[] {
  const half = room.widthM / 2;
  return axis === 'x'
    ? [
        [at, 0, 0],
        [at, 0, room.depthM],
      ]
    : [
        [-half, 0, at],
        [half, 0, at],
      ];
}
