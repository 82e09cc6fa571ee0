/** Menu and keyboard commands for the selected pixels and for the whole document. */
import { intersectionOf, type Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point, Size } from '../../../shared/board/model.ts';
import type { Matrix } from '../../../shared/imageEditor/imageDocument.ts';
import type { Selection } from '../document/selection.ts';
import type { Canvas, Pen } from '../document/surfaces.ts';
import { roundedFrame } from '../focusExtend/frame.ts';
import { boundsOfSelection, invertSelection, resizeSelection, wholeFrame } from '../selection/selections.ts';
import { colorFor, fillArea, type PaintTarget, paintTarget, startPainting } from '../tools/paintTools.ts';
import { type ImageEditor, unlessBusy } from './imageEditor.ts';
import { resizeCanvas } from './layerEdits.ts';
import { quarterTurns, type SurfaceChange, transformDocument } from './transformLayer.ts';
import { visiblePixels } from './transformPixels.ts';

export type DocumentCommands = ReturnType<typeof createDocumentCommands>;

interface Piece {
  canvas: Canvas;
  box: Rect;
}

/**
 * Pixels that were copied in this window keep their position. Pixels from other programs are read from the system's
 * clipboard.
 */
let copied: Piece | null = null;

export function createDocumentCommands(editor: ImageEditor) {
  const { document, doc } = editor;
  const selected = () => document.state.getState().selection;
  /** The pixels and the selection that the user sees may still belong to an open transform. */
  const applyTransform = () => editor.endTransform({ isApplied: true });
  /** The next keys are for the selection, and no longer for an open text. */
  const leaveLayer = () => {
    applyTransform();
    editor.ui.setState({ textId: null });
  };
  const select = (next: () => Selection | null) =>
    unlessBusy(editor, () => {
      leaveLayer();
      document.select(next());
    });
  /** Calculates the next selection in a worker. */
  const recompute = (run: (selection: Selection | null) => Promise<Selection | null>) =>
    unlessBusy(editor, async () => {
      leaveLayer();
      const next = await editor.work(() => run(selected()));
      if (next !== undefined) document.select(next);
    });

  function transformAll(transform: (size: Size) => { matrix: Matrix; size: Size }): void {
    unlessBusy(editor, () => {
      const { matrix, size } = transform(doc());
      const surfaces: SurfaceChange[] = [];
      document.change((each) => transformDocument(each, { matrix, size }, document.surfaces, surfaces), { surfaces });
    });
  }

  /** Draws on the active layer or its mask, limited to the selection. */
  function paint(draw: (pen: Pen, area: Rect, target: PaintTarget) => void): void {
    applyTransform();
    const area = fillArea(editor);
    const target = paintTarget(editor, { addsLayer: false });
    const painting = startPainting(editor, target);
    if (!target || !painting) return;
    painting.draw(area, (pen) => draw(pen, area, target));
    painting.commit();
  }

  const commands = {
    selectAll: () => select(() => wholeFrame(doc())),
    deselect: () => select(() => null),
    invertSelection: () => recompute((selection) => invertSelection(doc(), selection)),
    /** Enlarges the selection by this number of pixels; a negative number shrinks it. */
    growSelection: (by: number) => recompute(async (selection) => selection && resizeSelection(doc(), selection, by)),
    fill(color: string): void {
      unlessBusy(editor, () =>
        paint((pen, { x, y, width, height }, target) => {
          pen.fillStyle = colorFor(target, color);
          pen.fillRect(x, y, width, height);
        }),
      );
    },
    /** Makes the selected pixels transparent, or black on a mask. */
    clear(): void {
      if (editor.ui.getState().editsMask) commands.fill('#000000');
      else unlessBusy(editor, () => paint((pen, { x, y, width, height }) => pen.clearRect(x, y, width, height)));
    },
    /** Returns the copied picture, for the system's clipboard. */
    copy(): Canvas | null {
      applyTransform();
      const piece = visiblePixels(editor, selected() ?? wholeFrame(doc()));
      if (!piece) return null;
      copied = piece;
      return piece.canvas;
    },
    cut(): Canvas | null {
      const canvas = commands.copy();
      if (canvas && !editor.isReadOnly) commands.clear();
      return canvas;
    },
    pasted: (): Piece | null => copied,
    forgetCopied(): void {
      copied = null;
    },

    /** Applies an open transform or crop. The user already sees it, and would lose it by leaving the document. */
    finishEdits(): void {
      applyTransform();
      const { crop } = editor.ui.getState();
      if (crop) editor.crop(crop);
    },
    cropToSelection(): void {
      unlessBusy(editor, () => {
        const selection = selected();
        // Parts of the selection can lie outside the picture.
        const box = selection && intersectionOf(boundsOfSelection(selection), boundsOfSelection(wholeFrame(doc())));
        if (box) editor.crop(roundedFrame(box));
      });
    },
    resizeCanvas(size: Size, anchor: Point): void {
      unlessBusy(editor, () => document.change((each) => resizeCanvas(each, size, anchor)));
    },
    resizeImage(size: Size): void {
      const { width, height } = doc();
      if (size.width === width && size.height === height) return;
      transformAll((before) => ({
        matrix: [size.width / before.width, 0, 0, size.height / before.height, 0, 0],
        size,
      }));
    },
    /** Rotates clockwise; -1 rotates counterclockwise. */
    rotate(turns: 1 | 2 | -1): void {
      transformAll((size) => quarterTurns(turns === -1 ? 3 : turns, size));
    },
    flip(axis: 'x' | 'y'): void {
      transformAll(({ width, height }) => ({
        matrix: axis === 'x' ? [-1, 0, 0, 1, width, 0] : [1, 0, 0, -1, 0, height],
        size: { width, height },
      }));
    },
  };
  return commands;
}
