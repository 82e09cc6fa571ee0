/** What a worker can do: its tasks by name. Both sides of a worker import the same type. */
export type WorkerTasks = Record<string, { argument: unknown; answer: unknown }>;

export type WorkerRequest =
  { kind: 'run'; id: number; name: string; argument: unknown } | { kind: 'abort'; id: number };

export type WorkerAnswer =
  | { kind: 'progress'; id: number; done: number; total: number }
  | { kind: 'done'; id: number; answer: unknown }
  | { kind: 'failed'; id: number; code: string | null; message: string };
