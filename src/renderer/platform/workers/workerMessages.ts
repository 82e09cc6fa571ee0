/** The tasks of a worker by name. The worker and its client import the same type. */
export type WorkerTasks = Record<string, { argument: unknown; answer: unknown }>;

export type WorkerRequest =
  { kind: 'run'; id: number; name: string; argument: unknown } | { kind: 'abort'; id: number };

export type WorkerAnswer =
  | { kind: 'progress'; id: number; done: number; total: number }
  | { kind: 'done'; id: number; answer: unknown }
  | { kind: 'failed'; id: number; code: string | null; message: string };
