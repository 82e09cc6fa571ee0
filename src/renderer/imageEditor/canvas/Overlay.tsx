/** The overlay on the picture: the selection, guides, and the frames of the crop and transform tools. */
import { Check, X } from 'lucide-react';
import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../shared/board/model.ts';
import type { Guide } from '../../../shared/imageEditor/imageDocument.ts';
import { Button, IconButton } from '../../ui/index.ts';
import { selectionOutlinePath } from '../document/selection.ts';
import { dragFrame } from '../focusExtend/frame.ts';
import { useEditorDocument, useEditorUi, useImageEditor } from '../page/editorContext.ts';
import { toolOptions } from '../tools/toolOptions.ts';
import { ratioOf } from '../tools/viewTools.ts';
import styles from './EditorCanvas.module.css';
import { FrameBox, type HandleDrag } from './FrameBox.tsx';
import { TextWriter } from './TextWriter.tsx';
import { draggedMatrix, measuresOf } from './transformMath.ts';

/**
 * The group carries the view, so everything inside it is drawn in document pixels. The frames come
 * last, because later SVG elements lie on top and receive the pointer first. The text field and
 * the bars are outside the SVG, which is hidden from screen readers.
 */
export function Overlay() {
  const view = useEditorUi((state) => state.view);
  const draft = useEditorUi((state) => state.draft);
  const crop = useEditorUi((state) => state.crop);
  const frame = useEditorUi((state) => state.frame);
  const transform = useEditorUi((state) => state.transform);
  const corners = useEditorUi((state) => state.corners);
  const nextCorner = useEditorUi((state) => state.nextCorner);
  // Gives null for other tools, so the cross disappears without the source being forgotten.
  const cloneSource = useEditorUi((state) => (state.tool === 'clone' ? state.cloneSource : null));
  const selection = useEditorDocument((state) => state.selection);
  // An outline that is being drawn replaces that of the selection. Drafts of another kind leave
  // the selection visible.
  const outline = draft?.kind === 'outline' ? draft.path : selection && selectionOutlinePath(selection);
  return (
    <>
      <svg className={styles.overlay} aria-hidden>
        <g transform={`translate(${view.x} ${view.y}) scale(${view.zoom})`}>
          <Guides />
          {outline && !transform && <Ants path={outline} />}
          {draft?.kind === 'shape' && (
            <path
              d={draft.path}
              fill={draft.fill ?? 'none'}
              stroke={draft.stroke ?? 'none'}
              strokeWidth={draft.strokeWidth}
              strokeLinecap="round"
            />
          )}
          {draft?.kind === 'line' && <Ants path={`M${draft.from.x} ${draft.from.y}L${draft.to.x} ${draft.to.y}`} />}
          {corners.length > 0 && !draft && <Ants path={openPath(nextCorner ? [...corners, nextCorner] : corners)} />}
          {cloneSource && (
            <Ants
              path={`M${cloneSource.x - 8 / view.zoom} ${cloneSource.y}h${16 / view.zoom}M${cloneSource.x} ${cloneSource.y - 8 / view.zoom}v${16 / view.zoom}`}
            />
          )}
          {frame && <FocusFrame />}
          {crop && <CropFrame />}
          {transform && <TransformFrame />}
        </g>
      </svg>
      <TextWriter />
      {crop && <CropBar />}
      {transform && <TransformBar />}
    </>
  );
}

/**
 * The path has no closing `Z`, so a polygon stays open while its corners are being set: (0, 0),
 * (10, 0) and (10, 5) give `M0 0L10 0L10 5`. It needs at least one point.
 */
function openPath(points: readonly Point[]): string {
  return `M${points.map(({ x, y }) => `${x} ${y}`).join('L')}`;
}

/**
 * Draws the same line twice. `data-dashes` lets the stylesheet treat the upper copy differently.
 */
function Ants({ path }: { path: string }) {
  return (
    <>
      <path className={styles.ants} d={path} />
      <path className={styles.ants} d={path} data-dashes />
    </>
  );
}

function CropFrame() {
  const { editor } = useImageEditor();
  const crop = useEditorUi((state) => state.crop);
  // The rectangle at the start of the drag. Every move is calculated from it with the total
  // distance, so rounding errors don't add up.
  const first = useRef(crop);
  if (!crop) return null;
  const { x, y, width, height } = crop;
  // For x = 30 and width = 300, the columns are at 130 and 230.
  const thirds = [1, 2].map((part) => [x + (width * part) / 3, y + (height * part) / 3] as const);
  return (
    <>
      <Shade rect={crop} />
      {thirds.map(([column, row]) => (
        <path key={column} className={styles.thirds} d={`M${column} ${y}v${height}M${x} ${row}h${width}`} />
      ))}
      <FrameBox
        rect={crop}
        onStart={() => {
          first.current = editor.ui.getState().crop;
        }}
        onDrag={(drag) => {
          // Reads the ratio from the tool options at each move, so the frame doesn't have to
          // subscribe to them.
          const next = first.current && draggedRect(first.current, drag, ratioOf(toolOptions.getState().crop.ratio));
          if (next) editor.ui.setState({ crop: next });
        }}
      />
    </>
  );
}

/** The frame for "focus and extend". */
function FocusFrame() {
  const { editor } = useImageEditor();
  const frame = useEditorUi((state) => state.frame);
  const first = useRef(frame);
  if (!frame) return null;
  return (
    <>
      <Shade rect={frame} />
      <FrameBox
        rect={frame}
        onStart={() => {
          first.current = editor.ui.getState().frame;
        }}
        onDrag={(drag) => {
          // This frame has no ratio of its own, so only Shift fixes it.
          const next = first.current && draggedRect(first.current, drag, null);
          if (next) editor.ui.setState({ frame: next });
        }}
      />
    </>
  );
}

/**
 * In document pixels, on each side of the origin. Even at zoom 0.1, the shade still reaches 10,000
 * screen pixels.
 */
const FAR = 100_000;

/** Darkens everything outside the rectangle. */
function Shade({ rect: { x, y, width, height } }: { rect: Rect }) {
  // Both rectangles run in the same direction. The inner one is therefore a hole only under the
  // even-odd fill rule, which has to come from the stylesheet.
  const around = `M${-FAR} ${-FAR}h${2 * FAR}v${2 * FAR}h${-2 * FAR}Z`;
  return <path className={styles.shade} d={`${around}M${x} ${y}h${width}v${height}h${-width}Z`} />;
}

/** Returns whole pixels. Shift keeps the aspect ratio. */
function draggedRect(first: Rect, { handle, by, shift }: HandleDrag, ratio: number | null): Rect | null {
  // Turning has no meaning for an upright rectangle, so the callers keep the one they have.
  if (handle === 'turn') return null;
  // A chosen ratio takes priority over Shift. Without one, Shift on a frame of 300 × 200 keeps
  // 1.5, and null lets both sides change freely.
  const next = dragFrame(first, handle, by.x, by.y, ratio ?? (shift ? first.width / first.height : null));
  // A side never becomes 0: a width of 0.4 would round to 0 and is raised to 1.
  const side = (value: number) => Math.max(1, Math.round(value));
  return { x: Math.round(next.x), y: Math.round(next.y), width: side(next.width), height: side(next.height) };
}

/**
 * Cancelling only clears `crop` in the UI state, which removes this bar and the frame together.
 * The document changes only through `editor.crop`.
 */
function CropBar() {
  const { t } = useTranslation(['imageEditor', 'common']);
  const { editor } = useImageEditor();
  const crop = useEditorUi((state) => state.crop);
  if (!crop) return null;
  return (
    <FloatingBar label={`${crop.width} × ${crop.height}`}>
      <IconButton
        icon={X}
        size="sm"
        tipSide="top"
        label={t('common:actions.cancel')}
        shortcut="Escape"
        onClick={() => editor.ui.setState({ crop: null })}
      />
      <Button size="sm" variant="primary" icon={Check} onClick={() => editor.crop(crop)}>
        {t('crop.apply')}
      </Button>
    </FloatingBar>
  );
}

/**
 * `box` stays the same during a drag and only the matrix changes. The canvas watches `transform`
 * in the UI state, so the pixels are redrawn along with the frame.
 */
function TransformFrame() {
  const { editor } = useImageEditor();
  const transform = useEditorUi((state) => state.transform);
  const first = useRef(transform?.matrix);
  if (!transform) return null;
  const { box, matrix } = transform;
  return (
    <FrameBox
      rect={box}
      matrix={matrix}
      canRotate
      onStart={() => {
        // Read from the store at the press, so that a second drag continues from the result of the
        // first one.
        first.current = editor.ui.getState().transform?.matrix;
      }}
      onDrag={(drag) => {
        // The new matrix replaces the last one and is not multiplied with it, because `drag` holds
        // the whole distance since the press. The other fields of the transform are kept.
        if (first.current) {
          editor.ui.setState({ transform: { ...transform, matrix: draggedMatrix(box, first.current, drag) } });
        }
      }}
    />
  );
}

function TransformBar() {
  const { t } = useTranslation(['imageEditor', 'common']);
  const { editor } = useImageEditor();
  const transform = useEditorUi((state) => state.transform);
  if (!transform) return null;
  // Calculated from the matrix at each render, so the label follows the drag. The sides are
  // percentages, not pixels.
  const { width, height, angle } = measuresOf(transform.matrix);
  return (
    <FloatingBar label={`${width} × ${height} %  ·  ${angle}°`}>
      <IconButton
        icon={X}
        size="sm"
        tipSide="top"
        label={t('common:actions.cancel')}
        shortcut="Escape"
        onClick={() => editor.endTransform({ isApplied: false })}
      />
      <Button size="sm" variant="primary" icon={Check} onClick={() => editor.endTransform({ isApplied: true })}>
        {t('apply')}
      </Button>
    </FloatingBar>
  );
}

/**
 * If a pointerdown reached the canvas, it would apply an open transform before the click on
 * "Cancel" arrived.
 */
function FloatingBar({ label, children }: { label: string; children: React.ReactNode }) {
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only keeps events of the buttons from the canvas
    <div
      className={styles.floating}
      onPointerDown={(event) => event.stopPropagation()}
      // Enter applies the change. On the button "Cancel", it must not.
      onKeyDown={(event) => event.key === 'Enter' && event.stopPropagation()}
    >
      <span>{label}</span>
      {children}
    </div>
  );
}

function Guides() {
  const { editor } = useImageEditor();
  const guides = useEditorDocument(({ doc }) => doc.guides);
  const { width, height } = useEditorDocument(({ doc }) => doc);
  const zoom = useEditorUi(({ view }) => view.zoom);
  // `guide` is the state at the press, and `from` is the pointer position on the guide's axis, in
  // screen pixels. One `mergeKey` serves all changes of a drag, including a deletion at its end,
  // so the document can merge them. A new drag gets a new key.
  const pressed = useRef<{ from: number; guide: Guide; mergeKey: string } | null>(null);

  // Guides have no id and are found by their index, so the order of the list must not change
  // during a drag.
  const moveTo = (index: number, at: number, mergeKey: string) =>
    editor.document.change(
      (doc) => ({
        ...doc,
        guides: doc.guides?.map((guide, each) => (each === index ? { ...guide, at } : guide)) ?? [],
      }),
      { mergeKey },
    );

  return guides?.map((guide, index) => {
    const { axis, at } = guide;
    // A guide on the x axis is a vertical line at x = `at`, and one on the y axis is horizontal.
    // Both extend far beyond the picture.
    const path = axis === 'x' ? `M${at} ${-100_000}V100000` : `M${-100_000} ${at}H100000`;
    return (
      // biome-ignore lint/suspicious/noArrayIndexKey: guides have no id
      <g key={index}>
        <path className={styles.guide} d={path} />
        {!editor.isReadOnly && (
          <path
            className={styles.guideGrip}
            data-axis={axis}
            d={path}
            onPointerDown={(event) => {
              // With another tool or button, the event goes on to the canvas, so the user can draw
              // across a guide.
              if (editor.ui.getState().tool !== 'move' || event.button !== 0) return;
              event.stopPropagation();
              event.currentTarget.setPointerCapture(event.pointerId);
              const from = axis === 'x' ? event.clientX : event.clientY;
              pressed.current = { from, guide, mergeKey: `guide-${crypto.randomUUID()}` };
            }}
            onPointerMove={(event) => {
              const { current } = pressed;
              if (!current) return;
              // Only the movement along the guide's axis counts. At zoom 2, 30 screen pixels move
              // a guide from 100 to 115.
              const way = ((axis === 'x' ? event.clientX : event.clientY) - current.from) / zoom;
              moveTo(index, Math.round(current.guide.at + way), current.mergeKey);
            }}
            onPointerUp={() => {
              // Taken before the ref is cleared. It is undefined if no drag began here, and then
              // nothing is deleted.
              const mergeKey = pressed.current?.mergeKey;
              pressed.current = null;
              // A guide is deleted when the user drags it out of the picture.
              if (mergeKey && (at < 0 || at > (axis === 'x' ? width : height))) {
                // The edges still belong to the picture: with a width of 800, a guide at 800 stays
                // and one at 801 is removed.
                editor.document.change(
                  (doc) => ({ ...doc, guides: doc.guides?.filter((_, each) => each !== index) ?? [] }),
                  { mergeKey },
                );
              }
            }}
          />
        )}
      </g>
    );
  });
}
