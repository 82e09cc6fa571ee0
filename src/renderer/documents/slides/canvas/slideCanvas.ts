/**
 * The canvas of one page: its objects, selection, undo history and zoom. It does not know the document. The caller
 * passes in a page, is notified of every change, and saves it.
 */
import { ActiveSelection, Canvas, type FabricObject, IText } from 'fabric';
import type { DrawingBackground } from '../../../../shared/drawing/drawingDocumentRepository.ts';
import type { DrawingPageMeasure } from '../../../../shared/drawing/pageView.ts';
import { type LooseRecord, parsedJson, recordOf } from '../../../../shared/records/looseValues.ts';
import { boxOf, coveredShare, keepOnPage } from '../objects/geometry.ts';
import {
  createLegend,
  isDimension,
  isLegendCurrent,
  keepDimensions,
  keepScale,
  legendTitleOf,
  type MeasureChange,
  type MeasureLook,
  measurePointsOnCanvas,
  redrawnMeasure,
  scaleOfMeasure,
} from '../objects/measures.ts';
import { markScaleOf } from '../objects/style.ts';
import { createArrivedPictures, isOutlineOfPicture } from './arrivedPictures.ts';
import { createPaper } from './background.ts';
import { applyControls, isLocked, setControlLook } from './controls.ts';
import { createHistory, type History } from './history.ts';
import { CLICK_REACH } from './hitTest.ts';
import { newObjectId } from './markupObject.ts';
import { drawPicture } from './pageObjects.ts';
import { linkMarks } from './planMarks.ts';
import {
  hasScaleOfOther,
  imagesIn,
  isClose,
  isPlanOfMeasureGone,
  type Measured,
  measureOfPlan,
  measureOn,
  objectsBelow,
  type PlanLine,
  planAt,
  planOf,
  planOfMeasure,
  planUnder,
  rememberPlan,
  takeOtherPlan,
  withoutDeletedPlan,
} from './planScale.ts';
import { createShapeLabels } from './shapeLabels.ts';
import { attachSnapping } from './snapping.ts';
import { createStoredObjects, type MediaAddress, storedObject } from './storedObjects.ts';
import { attachUnderlays, isUnderlay } from './underlays.ts';
import { createViewport } from './viewport.ts';

export interface CanvasPage {
  width: number;
  height: number;
  background: DrawingBackground;
  own: readonly LooseRecord[];
  /** The objects of the master page. They are above the page's own objects and cannot be selected. */
  master: readonly LooseRecord[];
  /** Pages with the same key share their zoom. */
  viewKey: string;
  measure: DrawingPageMeasure;
  isReadOnly: boolean;
  /** True if this is the master page, whose title and page number are different on each page. */
  isMaster?: boolean;
  /** The undo history of the last page with this key continues, unless its content has changed since. */
  historyKey?: string;
  /**
   * Identifies the page. Images are loaded before a page is shown, so the caller needs it to check which page is on the
   * canvas.
   */
  key?: number;
}

export interface CanvasPorts {
  mediaAddress: MediaAddress;
  /** Called if the objects or the scale of the page have changed. */
  onChange: () => void;
  /** Undo and redo have changed the background. */
  onBackground?: (background: DrawingBackground) => void;
  onSelection: () => void;
  onView: () => void;
}

export type SlideCanvas = ReturnType<typeof createSlideCanvas>;

const fixedPlace = { lockMovementX: true, lockMovementY: true, hasControls: false, hoverCursor: 'default' };

export function createSlideCanvas(element: HTMLCanvasElement, ports: CanvasPorts) {
  setControlLook();
  const canvas = new Canvas(element, {
    preserveObjectStacking: true,
    renderOnAddRemove: false,
    fireRightClick: true,
    // It moves the view.
    fireMiddleClick: true,
    // The page has its own context menu.
    stopContextMenu: false,
    selectionColor: 'rgba(79,127,232,0.1)',
    selectionBorderColor: '#4f7fe8',
  });
  const view = createViewport(canvas, () => {
    // Because of `renderOnAddRemove`, the canvas library leaves this to us.
    canvas.requestRenderAll();
    ports.onView();
  });
  let page: CanvasPage | null = null;
  let history: History = createHistory({ objects: [], page: '' });
  const histories = new Map<string, History>();
  /** Incremented whenever a page is shown, to discard objects that were still being loaded for an earlier one. */
  let showCount = 0;
  /** The stored objects right after the page was shown. */
  let shownObjects: readonly string[] = [];
  /** Incremented with every change, undo and new page, to discard an undo whose images are still being loaded. */
  let changeCount = 0;
  /** True while the page is being replaced. Events in that time are not changes by the user. */
  let isSwapping = false;
  /** True if the user has typed since the text was opened. */
  let hasTyped = false;
  const pageSize = () => page ?? { width: 1, height: 1 };
  canvas.setTargetFindTolerance(CLICK_REACH);
  attachSnapping(canvas, pageSize);
  attachUnderlays(canvas, pageSize);

  const ownObjects = () =>
    canvas
      .getObjects()
      .filter((object) => !object.sornMasterObject && !object.sornDraft && object.sornRole !== 'background');

  const labels = createShapeLabels(canvas, ownObjects);

  /** Returns the objects in the form in which they are stored. */
  function storedObjects(): LooseRecord[] {
    // `toObject` of the canvas converts the coordinates in a multiple selection to those of the page. `toObject` of an
    // object would not.
    const { objects } = recordOf(canvas.toObject());
    return Array.isArray(objects) ? objects.map(storedObject).filter((object) => object !== null) : [];
  }

  const stateOf = () => ({
    objects: storedObjects().map((object) => JSON.stringify(object)),
    page: JSON.stringify({ measure: page?.measure, background: page?.background }),
  });

  async function show(next: CanvasPage): Promise<void> {
    showCount += 1;
    const expectedShowCount = showCount;
    const [own, master] = await Promise.all([
      createStoredObjects(next.own, ports.mediaAddress),
      createStoredObjects(next.master, ports.mediaAddress),
    ]);
    if (expectedShowCount !== showCount) return;
    endTextEditing();
    changeCount += 1;
    isSwapping = true;
    page = next;
    canvas.discardActiveObject();
    canvas.remove(...canvas.getObjects());
    for (const object of master) object.set({ sornMasterObject: true, excludeFromExport: true });
    if (next.isMaster) keepDimensions(own);
    canvas.add(createPaper(next, next.background), ...own, ...master);
    for (const object of [...own, ...master]) applyAccess(object);
    for (const object of own) keepScale(object, next.measure);
    // Earlier versions of the program did not store on which image the marks are.
    linkMarks(own);
    if (!own.some(isOutlineOfPicture)) linkEarlierObjects();
    labels.remember();
    const state = stateOf();
    shownObjects = state.objects;
    const earlier = histories.get(next.historyKey ?? '');
    history = earlier?.isCurrent(state) ? earlier : createHistory(state);
    if (next.historyKey) histories.set(next.historyKey, history);
    isSwapping = false;
    view.showPage(next, next.viewKey);
    ports.onSelection();
    canvas.requestRenderAll();
  }

  function applyAccess(object: FabricObject): void {
    applyControls(object);
    // The document fills in these texts, so whatever the user typed would be lost.
    if (page?.isMaster && object.sornMasterBinding && object instanceof IText) object.editable = false;
    // Users who can't edit can still select and copy.
    if (page?.isReadOnly) object.set({ ...fixedPlace, ...(object instanceof IText && { editable: false }) });
  }

  /** Returns the focus to the text that is being edited. Returns false if there is none. */
  function focusOpenText(): boolean {
    const active = canvas.getActiveObject();
    if (!(active instanceof IText) || !active.isEditing) return false;
    active.hiddenTextarea?.focus({ preventScroll: true });
    return true;
  }

  /** Accepts text that is still being edited, so that it is saved with the page. */
  function endTextEditing(): void {
    const active = canvas.getActiveObject();
    if (active instanceof IText && active.isEditing) active.exitEditing();
  }

  /** Call it after every change by the user, once per undo step. `key` is described at `record`. */
  function commit(key?: string): void {
    if (isSwapping) return;
    changeCount += 1;
    const resized = labels.follow();
    linkMarks(ownObjects(), canvas.getActiveObjects());
    followPlan();
    for (const [measure, growth] of resized) {
      // Their texts keep their size.
      measure.set({ sornMarkScale: (measure.sornMarkScale ?? markScaleOf(pageSize())) / growth });
      redrawMeasure(measure);
    }
    refreshLegend();
    if (history.record(stateOf(), key)) ports.onChange();
    labels.remember();
    ports.onSelection();
    canvas.requestRenderAll();
  }

  async function step(direction: 'undo' | 'redo'): Promise<void> {
    // This can add an undo step, so it has to happen before the history moves.
    endTextEditing();
    const state = history[direction]();
    if (!state || !page) return;
    const selectedIds = new Set(canvas.getActiveObjects().map(({ id }) => id));
    isSwapping = true;
    canvas.discardActiveObject();
    isSwapping = false;
    const expectedShowCount = showCount;
    changeCount += 1;
    const expectedChangeCount = changeCount;
    const left = new Map<string, FabricObject[]>();
    const texts = stateOf().objects;
    for (const [index, object] of ownObjects().entries()) {
      const json = texts[index] ?? '';
      left.set(json, [...(left.get(json) ?? []), object]);
    }
    const objects = await Promise.all(
      state.objects.map(async (json) => {
        const kept = left.get(json)?.pop();
        if (kept) return kept;
        const [object] = await createStoredObjects([recordOf(parsedJson(json))], ports.mediaAddress);
        if (object) applyAccess(object);
        return object;
      }),
    );
    if (expectedShowCount !== showCount || expectedChangeCount !== changeCount) return ports.onSelection();
    const { measure, background } = parsedJson(state.page) as Pick<CanvasPage, 'measure' | 'background'>;
    page = { ...page, measure };
    if (JSON.stringify(background) !== JSON.stringify(page.background)) {
      showBackground(background);
      ports.onBackground?.(background);
    }
    const master = canvas.getObjects().filter(({ sornMasterObject }) => sornMasterObject);
    canvas.remove(...ownObjects(), ...master);
    canvas.add(...objects.filter((object) => object !== undefined), ...master);
    labels.remember();
    ports.onChange();
    // Without its selection, the color that the user chooses next would change the background of the page.
    if (canvas.getActiveObjects().length === 0) select(ownObjects().filter(({ id }) => selectedIds.has(id)));
    else ports.onSelection();
    canvas.requestRenderAll();
  }

  /** Call it if objects are now stored differently, although the user has not changed them. */
  function rewriteObjects(texts: ReadonlyMap<string, string>): void {
    history.rewrite(texts);
    shownObjects = shownObjects.map((json) => texts.get(json) ?? json);
  }

  function showBackground(background: DrawingBackground): void {
    if (!page) return;
    page = { ...page, background };
    const old = canvas.getObjects().find(({ sornRole }) => sornRole === 'background');
    if (old) canvas.remove(old);
    canvas.insertAt(0, createPaper(page, background));
    canvas.requestRenderAll();
  }

  /** Adds objects above those of the page and below those of the master page. */
  function add(...objects: FabricObject[]): void {
    for (const object of objects) {
      object.id ??= newObjectId();
      applyAccess(object);
    }
    // The scale follows only one image. A copy of the plan can be resized without changing it, and is then a plan with
    // another scale.
    for (const image of imagesIn(objects)) {
      const { sornPlanScale } = image;
      if (!sornPlanScale || !planOf(ownObjects(), sornPlanScale)) continue;
      image.set({ sornPlanScale: { ...sornPlanScale, calibratedAt: new Date().toISOString() } });
    }
    const master = canvas.getObjects().findIndex(({ sornMasterObject }) => sornMasterObject);
    canvas.insertAt(master < 0 ? canvas.size() : master, ...objects);
    canvas.requestRenderAll();
  }

  /**
   * Adds a tinted area above the plan, but below all texts and marks, even if a photo was added after them. Measured areas
   * are above the others, which would cover their labels.
   */
  function addArea(area: FabricObject): void {
    add(area);
    const box = boxOf(area);
    const shareOn = (image: FabricObject) => coveredShare(box, boxOf(image));
    // Without a plan below most of it, the area surrounds smaller images, which would hide it.
    const leastShare = imagesIn(ownObjects()).some((image) => shareOn(image) > 0.5) ? 0.5 : 0;
    const hidesArea = (image: FabricObject) => shareOn(image) > leastShare;
    const lower = (object: FabricObject) =>
      object.sornRole === 'background' ||
      object.sornTool === 'region' ||
      (object.sornTool === 'measure-area' && area.sornTool === 'measure-area') ||
      imagesIn([object]).some(hidesArea);
    const others = canvas.getObjects().filter((object) => object !== area && !object.sornMasterObject);
    canvas.moveObjectTo(area, others.findLastIndex(lower) + 1);
  }

  /** Replaces an object. The new one gets its id, lock and position in the stack. */
  function replace(old: FabricObject, next: FabricObject): void {
    const wasActive = canvas.getActiveObject() === old;
    const index = canvas.getObjects().indexOf(old);
    if (index < 0) return;
    const { id, sornLocked, sornPlanId, visible, opacity } = old;
    next.set({ id, sornLocked, sornPlanId, visible, opacity });
    canvas.remove(old);
    canvas.insertAt(index, next);
    applyAccess(next);
    if (wasActive) canvas.setActiveObject(next);
    canvas.requestRenderAll();
  }

  /**
   * Changes the scale of the plan on which the user has drawn `line`, or close beside it, or that of the page if there is none.
   * Only the measures on this plan get new values, and those that have no scale yet.
   */
  function setMeasure(measure: DrawingPageMeasure, line?: PlanLine): void {
    if (!page) return;
    const earlier = page.measure.mmPerPx ?? 0;
    page = { ...page, measure };
    canvas.discardActiveObject();
    const changedPlan = line && (planUnder(canvas, ownObjects(), line) ?? planAt(ownObjects(), line));
    const unscaled = imagesIn(ownObjects()).filter(({ sornPlanScale }) => !sornPlanScale);
    const changedPlans = changedPlan && rememberPlan(ownObjects(), measure, changedPlan, line);
    for (const object of ownObjects().filter(isDimension)) {
      const points = measurePointsOnCanvas(object, 1) ?? [];
      const measuredPlan = planOfMeasure(ownObjects(), object);
      // Until now, a detail and its copies were measured with the scale of the plan below or beside them.
      const detail = measuredPlan && planAt(ownObjects(), points);
      const isOnDetail =
        detail && unscaled.includes(detail) && changedPlans?.includes(detail) && object.isInFrontOf(detail);
      const own = isOnDetail ? detail : measuredPlan;
      const { mmPerPx } = scaleOfMeasure(object);
      const isUnscaled = mmPerPx === null;
      const isGone = isPlanOfMeasureGone(ownObjects(), object);
      // Beside a deleted plan, only a new one replaces it, not its neighbor.
      const isReplaced = own && (unscaled.includes(own) || objectsBelow([own], points).length > 0);
      const isOfPage = own ? !own.sornPlanScale : !object.sornMeasure?.planId || isGone;
      const isChanged = changedPlans
        ? own && changedPlans.includes(own) && (!isGone || isReplaced)
        : isOfPage && isClose(mmPerPx ?? 0, earlier);
      if (!isUnscaled && !isChanged) continue;
      const plan = own ?? (isUnscaled ? planAt(ownObjects(), points) : undefined);
      const kind = object.sornMeasure?.kind ?? 'length';
      const scale = measureOn(plan, ownObjects(), measure, { kind, points });
      if (scale.mmPerPx) redrawMeasure(object, { measure: scale, planId: plan?.id ?? null });
    }
    commit();
  }

  function followPlan(): void {
    if (!page || page.isMaster) return;
    page = { ...page, measure: measureOfPlan(ownObjects(), page.measure) };
    if (!planOf(ownObjects(), page.measure)) {
      const measure = withoutDeletedPlan(page.measure, history.current().objects, () => stateOf().objects);
      page = { ...page, measure };
      linkOtherPlan();
    }
  }

  /**
   * Earlier versions of the program did not store on which image the scale was set, and on which plan the measures are. Call it
   * when all images have loaded.
   */
  function linkEarlierObjects(): void {
    if (!page) return;
    const objects = ownObjects();
    const images = imagesIn(objects);
    const [plan] = images;
    if (plan && images.length === 1 && !plan.sornPlanScale && isUnderlay(plan, page)) {
      rememberPlan(objects, page.measure, plan);
    }
    // Everything on the page had the same scale, also dimensions far from the plan.
    const onlyPlan = images.length === 1 && plan?.sornPlanScale ? plan : undefined;
    for (const object of objects) {
      const { sornMeasure } = object;
      const points = measurePointsOnCanvas(object, 1);
      if (!sornMeasure || !points || sornMeasure.planId !== undefined) continue;
      object.sornMeasure = { ...sornMeasure, planId: (planAt(objects, points) ?? onlyPlan)?.id ?? null };
    }
  }

  /** Returns the plan and the scale for a new measure. */
  function scaleAt(measured: Measured): Pick<MeasureLook, 'measure' | 'planId'> | null {
    if (!page) return null;
    const objects = ownObjects();
    const plan = planAt(objects, measured.points);
    return { measure: measureOn(plan, objects, page.measure, measured), planId: plan?.id ?? null };
  }

  /** Returns the message to show if the user may expect another value for a new length or area. */
  function scaleProblemAt(measured: Measured): 'scale.otherPlan' | 'scale.ofOtherPlan' | null {
    if (!scaleAt(measured)?.measure.mmPerPx) return page?.measure.mmPerPx ? 'scale.otherPlan' : null;
    return hasScaleOfOther(ownObjects(), measured.points) ? 'scale.ofOtherPlan' : null;
  }

  /** Returns whether the page has taken over the scale of a plan. */
  function linkOtherPlan(): boolean {
    if (!page || page.isMaster) return false;
    const measure = takeOtherPlan(ownObjects(), page.measure);
    const isLinked = measure !== page.measure;
    page = { ...page, measure };
    return isLinked;
  }

  /**
   * Objects in a multiple selection have coordinates relative to its center, so redrawn ones would be misplaced. Selects
   * the same objects again afterwards, also those that were replaced.
   */
  function withoutMultipleSelection(redraw: () => void): void {
    const selection = canvas.getActiveObject();
    const selectedIds = selection instanceof ActiveSelection ? selection.getObjects().map(({ id }) => id) : [];
    if (selectedIds.length > 0) canvas.discardActiveObject();
    redraw();
    if (selectedIds.length > 0) select(ownObjects().filter(({ id }) => selectedIds.includes(id)));
  }

  /** Draws a measure again with these changes. Its value stays the same if its scale is not one of them. */
  function redrawMeasure(object: FabricObject, change: MeasureChange = {}): void {
    const next = page && redrawnMeasure(object, { scale: object.sornMarkScale ?? markScaleOf(page), ...change });
    if (next) replace(object, next);
  }

  /** Returns whether a legend was drawn again, because the measures of the page have changed. */
  function refreshLegend(): boolean {
    if (!page) return false;
    const objects = ownObjects();
    const outdated = objects.filter(
      (object) => object.sornMeasure?.kind === 'legend' && !isLegendCurrent(object, objects),
    );
    if (outdated.length === 0) return false;
    const scale = markScaleOf(page);
    withoutMultipleSelection(() => {
      for (const legend of outdated) {
        const place = legend.getPositionByOrigin('left', 'top');
        const next = createLegend(objects, place, { title: legendTitleOf(legend), scale });
        keepOnPage(next, pageSize());
        replace(legend, next);
      }
    });
    return true;
  }

  function select(objects: readonly FabricObject[]): void {
    const free = objects.filter((object) => object.selectable);
    canvas.discardActiveObject();
    const [only] = free;
    if (only && free.length === 1) canvas.setActiveObject(only);
    else if (free.length > 1) canvas.setActiveObject(new ActiveSelection([...free], { canvas }));
    ports.onSelection();
    canvas.requestRenderAll();
  }

  /**
   * Removes locked objects from a multiple selection, because they would move along. Hides the resize handles if the
   * selection contains an object of fixed size, such as a measure. On a read-only page, nothing can be moved.
   */
  function limitSelection(): void {
    const active = canvas.getActiveObjects();
    if (active.length > 1 && active.some(isLocked)) select(active.filter((object) => !isLocked(object)));
    const selection = canvas.getActiveObject();
    if (!(selection instanceof ActiveSelection)) return;
    const isFixedSize = selection.getObjects().some(({ lockScalingX }) => lockScalingX);
    selection.set({ hasControls: !isFixedSize, ...(page?.isReadOnly && fixedPlace) });
  }

  canvas.on('selection:created', () => {
    limitSelection();
    ports.onSelection();
  });
  canvas.on('selection:updated', () => {
    limitSelection();
    ports.onSelection();
  });
  canvas.on('selection:cleared', () => {
    if (!isSwapping) ports.onSelection();
  });
  // The panel shows the style of the selected characters.
  let hadRange = false;
  canvas.on('text:selection:changed', ({ target }) => {
    const hasRange = target.selectionStart !== target.selectionEnd;
    if (hasRange || hadRange) ports.onSelection();
    hadRange = hasRange;
  });
  // If a measure on the dragged object is drawn again and loses the selection, the library sends this event again.
  let isEndingDrag = false;
  canvas.on('object:modified', () => {
    if (isEndingDrag) return;
    isEndingDrag = true;
    try {
      commit();
    } finally {
      isEndingDrag = false;
    }
  });
  // Unfinished text is saved while the user is typing, so that a crash does not lose it. It becomes a single undo step
  // at the end.
  canvas.on('text:changed', () => {
    hasTyped = true;
    ports.onChange();
  });
  canvas.on('text:editing:exited', ({ target }) => {
    const isEmpty = !target.text.trim() && !target.sornMasterBinding;
    if (isEmpty) {
      canvas.remove(target);
      // The library sends another event through this reference. Without it, the click or page turn that ended the
      // editing would fail.
      target.canvas = canvas;
    }
    commit();
    // An empty text may have been saved while it was open, for example with an earlier change.
    if (hasTyped || isEmpty) ports.onChange();
    hasTyped = false;
  });

  return {
    canvas,
    view,
    show,
    drawArrived: createArrivedPictures(canvas, {
      mediaAddress: ports.mediaAddress,
      applyAccess,
      onReplaced(texts) {
        rewriteObjects(texts);
        if (!ownObjects().some(isOutlineOfPicture)) {
          const before = stateOf().objects;
          linkEarlierObjects();
          const after = stateOf().objects;
          rewriteObjects(new Map(before.map((json, index) => [json, after[index] ?? json])));
        }
        labels.remember();
      },
    }),
    commit,
    focusOpenText,
    endTextEditing,
    add,
    addArea,
    replace,
    select,
    withoutMultipleSelection,
    setMeasure,
    redrawMeasure,
    scaleAt,
    scaleProblemAt,
    /** Call it after an object was locked or unlocked. */
    refresh: applyAccess,
    ownObjects,
    storedObjects,
    /** Returns the stored form of the objects that the page had when it was shown. */
    shownObjects: (): LooseRecord[] => shownObjects.map((json) => recordOf(parsedJson(json))),
    page: () => page,
    markScale: () => (page ? markScaleOf(page) : 1),
    selected: (): FabricObject[] => canvas.getActiveObjects(),
    undo: () => step('undo'),
    redo: () => step('redo'),
    canUndo: () => history.canUndo(),
    canRedo: () => history.canRedo(),
    setBackground(background: DrawingBackground): void {
      showBackground(background);
      commit('background');
    },
    /** Returns a thumbnail of the page. */
    preview(width: number): string | null {
      if (!page) return null;
      // Otherwise, the thumbnail would lack all objects that the user has scrolled or zoomed out of view.
      canvas.skipOffscreen = false;
      try {
        return drawPicture(canvas.getObjects(), page, width);
      } finally {
        canvas.skipOffscreen = true;
      }
    },
    dispose: () => canvas.dispose(),
  };
}
