/** The tour that is open in the builder: its document, undo, and saving to the main process. */
import { createStore, useStore } from 'zustand';
import { createDebouncedRun } from '../../../../shared/async/debouncedRun.ts';
import { isSameValue } from '../../../../shared/board/content/plainValues.ts';
import type {
  VrBuilderCalls,
  VrPersonalSourceSession,
  VrReply,
  VrTeamSourceStatus,
} from '../../../../shared/channels/vrBuilder.ts';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import type { VrProject } from '../../../../shared/vr/model.ts';
import { withVrProjectTitle } from '../../../../shared/vr/project.ts';
import { TEXT_FIELD } from '../../../board/keyboard/isEditableTarget.ts';
import { type InvokeMain, invokeMain } from '../../../bridge/index.ts';
import type { TourEdit } from './tourEdits.ts';

export type SourceStatus = Partial<VrTeamSourceStatus>;
type LoadTarget = VrBuilderCalls['vr-builder:load-project']['argument'];

export interface TourState {
  project: VrProject | null;
  /** The state of the tour's copy in the cloud. Empty if the tour is only on this computer. */
  source: SourceStatus;
  /** True while another version or another tour is being loaded. Edits are ignored, because they would be lost. */
  isLoading: boolean;
  /**
   * True if the tour became read-only while the user was typing in a text field. The tour stays editable until the field
   * has lost the focus, because a disabled field would drop the rest of the text.
   */
  isFinishing: boolean;
  /** True if there are edits that are not on the disk yet. */
  hasUnsaved: boolean;
  isSaving: boolean;
  /** The error code of the last save, or null if it succeeded. */
  saveError: string | null;
  canUndo: boolean;
  canRedo: boolean;
}

const EMPTY: TourState = {
  project: null,
  source: {},
  isLoading: false,
  isFinishing: false,
  hasUnsaved: false,
  isSaving: false,
  saveError: null,
  canUndo: false,
  canRedo: false,
};
/** The delay is short because an account change closes the window without asking. */
const SAVING = { delayMs: 400, maxWaitMs: 2_000 };
const RETRY_MS = 5_000;
const MOST_UNDO_STEPS = 100;
/** Edits with the same name within this time are undone as one step. */
const ONE_STEP_MS = 1_000;

interface Step {
  name: string;
  /** The version of the tour before the step, or after it if the step was undone. */
  project: VrProject;
}

export function createTourSession({ invoke = invokeMain }: { invoke?: InvokeMain } = {}) {
  const store = createStore<TourState>(() => EMPTY);
  const save = createDebouncedRun(() => void flush(), SAVING);
  let saved: VrProject | null = null;
  let past: Step[] = [];
  let future: Step[] = [];
  /** The names of undone steps that can't be redone anymore. The rest of such an import must not appear either. */
  const discarded = new Set<string>();
  let lastStep = { name: '', time: 0 };
  let running: Promise<boolean> | null = null;
  let retry: ReturnType<typeof setTimeout> | undefined;
  /** Changes whenever a tour is loaded, opened or closed. Answers to earlier requests are then outdated. */
  let opening = 0;

  const isReadOnly = () => isTourReadOnly(store.getState());

  function show(project: VrProject): void {
    store.setState({
      project,
      hasUnsaved: project !== saved,
      canUndo: past.length > 0,
      canRedo: future.length > 0,
    });
    if (project !== saved) save.schedule();
  }

  async function flush(): Promise<boolean> {
    save.cancel();
    clearTimeout(retry);
    running ??= saveUntilDone().finally(() => {
      running = null;
    });
    return running;
  }

  async function saveUntilDone(): Promise<boolean> {
    for (;;) {
      const { project } = store.getState();
      if (!project || project === saved) return true;
      store.setState({ isSaving: true });
      const error = await invoke('vr-builder:save-config', { project }).then(
        (answer) => (answer.success ? null : answer.error),
        messageOf,
      );
      const isSameTour = store.getState().project?.id === project.id;
      if (!isSameTour) continue;
      if (error !== null) {
        store.setState({ isSaving: false, saveError: error });
        retry = setTimeout(() => void flush(), RETRY_MS);
        // A save often fails because of the cloud copy: somebody else is editing it, or has changed it.
        void refreshSource().catch(() => undefined);
        return false;
      }
      saved = project;
      store.setState({ isSaving: false, saveError: null, hasUnsaved: store.getState().project !== project });
    }
  }

  async function refreshSource(): Promise<void> {
    const { project, isLoading } = store.getState();
    // During a load, the main process already reports the tour as editable, although the window shows the old version.
    if (!project || !hasCloudCopy(project) || isLoading) return;
    const before = opening;
    const answer = await invoke('vr-builder:team-source', { action: 'status', projectId: project.id });
    if (!answer.success || opening !== before) return;
    const isFinishing = answer.status.readOnly === true && !isReadOnly() && isTyping();
    store.setState({ source: sourceOf(answer.status), isFinishing });
    // Another computer has changed the tour, and this one has no edits, so the user need not choose a version.
    if (isOutdated(answer.status) && !isFinishing && !store.getState().hasUnsaved) await load(targetOf(project));
  }

  /** Opens a tour, or the open one again. Save or discard the edits first. */
  async function load(target: LoadTarget): Promise<void> {
    opening += 1;
    const current = opening;
    const { project: shown, source } = store.getState();
    store.setState({ isLoading: true });
    try {
      const answer: { project: VrProject } & SourceStatus = answerOf(await invoke('vr-builder:load-project', target));
      if (opening === current) {
        // After an idle hour, the same version is opened again. If nobody else has changed it, undo must still work.
        const isSameVersion =
          answer.project.id === shown?.id && answer.revision !== undefined && answer.revision === source.revision;
        return open(answer, { keepsHistory: isSameVersion && !target.discardLocalChanges });
      }
      // The user has left the tour in the meantime. It must not stay locked for other computers.
      const { id } = answer.project;
      if (store.getState().project?.id !== id) {
        await invoke('vr-builder:team-source', { action: 'release', projectId: id });
      }
    } finally {
      if (opening === current) store.setState({ isLoading: false });
    }
  }

  function open(
    { project, ...source }: { project: VrProject } & SourceStatus,
    { keepsHistory = false }: { keepsHistory?: boolean } = {},
  ): void {
    opening += 1;
    save.cancel();
    clearTimeout(retry);
    saved = project;
    if (!keepsHistory) {
      past = [];
      clearRedo();
    }
    const history = { canUndo: past.length > 0, canRedo: future.length > 0 };
    store.setState({ ...EMPTY, ...history, project, source: sourceOf(source) }, true);
  }

  /**
   * Call it before a tour is created. The returned function opens that tour. It returns false if the user has opened
   * another one in the meantime, which must stay open.
   */
  function openWhenCreated(): (created: { project: VrProject } & SourceStatus) => boolean {
    opening += 1;
    const current = opening;
    store.setState({ isLoading: false });
    return (created) => {
      if (opening !== current) return false;
      open(created);
      return true;
    };
  }

  function clearRedo(): void {
    for (const { name } of future) discarded.add(name);
    future = [];
  }

  function step(from: Step[], to: Step[]): void {
    const { project } = store.getState();
    const next = project && !isReadOnly() ? from.pop() : undefined;
    if (!project || !next) return;
    to.push({ ...next, project });
    lastStep = { name: '', time: 0 };
    show(next.project);
  }

  function addStep(name: string, project: VrProject): void {
    past = [...past.slice(-MOST_UNDO_STEPS + 1), { name, project }];
    lastStep = { name: '', time: 0 };
  }

  /** Edits with the same name are undone together if they follow each other closely. */
  function edit(change: TourEdit, name = ''): void {
    const { project } = store.getState();
    if (!project || isReadOnly()) return;
    const next = change(project);
    // For example, the user has accepted the old name. Undo would seem to do nothing.
    if (isSameValue(next, project)) return;
    const now = Date.now();
    const isSameStep = name !== '' && name === lastStep.name && now - lastStep.time < ONE_STEP_MS;
    if (!isSameStep) addStep(name, project);
    clearRedo();
    lastStep = { name, time: now };
    show(next);
  }

  return {
    store,
    flush,

    open,
    openWhenCreated,
    load,

    close(): void {
      opening += 1;
      save.cancel();
      clearTimeout(retry);
      saved = null;
      store.setState(EMPTY, true);
    },

    edit,

    /**
     * Starts a step for `extendStep`. If the user undoes it before the first file of an import has arrived, the files are
     * not shown. Otherwise, undo would revert the edit before, and the files would still appear.
     */
    startStep(name: string): void {
      const { project } = store.getState();
      if (!project || isReadOnly()) return;
      addStep(name, project);
      clearRedo();
      show(project);
    },

    /** Removes the step with this name if it has changed nothing, for example because all files were unreadable. */
    endStep(name: string): void {
      const { project } = store.getState();
      const index = past.findIndex((version) => version.name === name);
      const after = past[index + 1]?.project ?? project;
      if (!project || index < 0 || past[index]?.project !== after) return;
      past = past.toSpliced(index, 1);
      show(project);
    },

    /**
     * Adds an edit to the step with this name, for imports that take minutes. As a step of its own, the edit would be
     * undone instead of what the user has done since, and could be lost.
     */
    extendStep(name: string, change: TourEdit): void {
      const { project } = store.getState();
      const changed = (version: Step) => ({ ...version, project: change(version.project) });
      const done = past.findIndex((version) => version.name === name);
      const undone = future.findIndex((version) => version.name === name);
      if (!project || isReadOnly() || discarded.has(name)) return;
      // Not with `edit`: the user may have undone something during the import, and can still redo it.
      if (done < 0 && undone < 0) addStep(name, project);
      past = past.map((version, index) => (done >= 0 && index > done ? changed(version) : version));
      future = future.map((version, index) => (undone < 0 || index <= undone ? changed(version) : version));
      if (undone < 0) show(change(project));
    },

    /** Stores which type is shown. This is no undo step: the user would see no difference, and could not redo. */
    rememberType(activeTypeId: string): void {
      const { project } = store.getState();
      if (project && project.activeTypeId !== activeTypeId && !isReadOnly()) show({ ...project, activeTypeId });
    },

    /** Takes over a version of the tour that the main process has already saved. */
    adopt(project: VrProject): void {
      const { project: before } = store.getState();
      if (before) past.push({ name: '', project: before });
      clearRedo();
      saved = project;
      show(project);
    },

    /** Call it when the tour has got a copy in the cloud. */
    attachSource({ projectId: tourId, source, status }: VrPersonalSourceSession): void {
      const { project } = store.getState();
      if (project?.id !== tourId || !source) return;
      const bind = (version: VrProject) => ({ ...version, personalSource: source });
      const bound = bind(project);
      if (saved === project) saved = bound;
      // Otherwise the tour would look local after an undo, and would stay locked for other computers when it is closed.
      const bindStep = (version: Step) => ({ ...version, project: bind(version.project) });
      past = past.map(bindStep);
      future = future.map(bindStep);
      store.setState({ project: bound, source: sourceOf(status) });
    },

    /** Edits are ignored before this resolves. Returns false if the tour can't be edited afterwards. */
    async whenEditable(): Promise<boolean> {
      if (store.getState().isLoading) {
        await new Promise<void>((resolve) => {
          const stop = store.subscribe(({ isLoading }) => {
            if (isLoading) return;
            stop();
            resolve();
          });
        });
      }
      return !isReadOnly();
    },

    undo: () => step(past, future),
    redo: () => step(future, past),

    refreshSource,

    /** Call it when the server may be reachable again. Otherwise, only the next heartbeat would notice that. */
    async sendAgain(): Promise<void> {
      const { project } = store.getState();
      if (!project || !hasCloudCopy(project)) return;
      try {
        // Without edits to send, only the heartbeat contacts the server.
        for (const action of ['heartbeat', 'flush'] as const) {
          answerOf(await invoke('vr-builder:team-source', { action, projectId: project.id }));
        }
      } finally {
        await refreshSource();
      }
    },

    /** Discards the unsaved edits and returns to the last saved version. */
    discard(): void {
      // Otherwise, undo would bring the discarded edits back.
      past = [];
      clearRedo();
      if (saved) show(saved);
      store.setState({ saveError: null, hasUnsaved: false });
    },

    /** Saves the current state of the window as a new tour of the user or of a team. */
    async saveAsCopy(title: string, organizationId?: string): Promise<ReturnType<typeof targetOf>> {
      let { project } = store.getState();
      if (!project) throw codedError('vr_project_not_found');
      // Not stored yet: if the content can't be saved, every attempt would leave an empty tour.
      const created = answerOf(await invoke('vr-builder:create-project', { title, organizationId }));
      const { id, createdAt } = created.project;
      let copied: VrProject;
      do {
        copied = project;
        const { teamSource, personalSource, ...content } = copied;
        answerOf(
          await invoke('vr-builder:save-config', { project: { ...withVrProjectTitle(content, title), id, createdAt } }),
        );
        // The user may have edited the tour meanwhile.
        project = store.getState().project ?? copied;
      } while (project !== copied && project.id === copied.id);
      return targetOf(created.project);
    },
  };
}

export function isTourReadOnly({ isLoading, isFinishing, source }: TourState): boolean {
  return isLoading || (source.readOnly === true && !isFinishing);
}

const isTyping = () => document.activeElement?.matches(TEXT_FIELD) === true;

function isOutdated({ readOnly, error, dirty }: SourceStatus): boolean {
  return readOnly === true && dirty === false && /^vr_(team|personal)_source_local_conflict$/.test(error ?? '');
}

export function hasCloudCopy({ teamSource, personalSource }: VrProject): boolean {
  return Boolean(teamSource || personalSource);
}

export function targetOf({ id, teamSource }: VrProject) {
  return teamSource
    ? { projectId: teamSource.projectId, organizationId: teamSource.organizationId }
    : { projectId: id };
}

/** Returns the answer of a call. Throws an error with its code if the call failed. */
export function answerOf<Payload extends object>(answer: VrReply<Payload>): { success: true } & Payload {
  if (!answer.success) throw codedError(answer.error);
  return answer;
}

function sourceOf({
  readOnly,
  dirty,
  saving,
  error,
  editor,
  transfer,
  expiresAt,
  revision,
}: SourceStatus): SourceStatus {
  return { readOnly, dirty, saving, error, editor, transfer, expiresAt, revision };
}

export const tourSession = createTourSession();

export function useTour(): TourState {
  return useStore(tourSession.store);
}
