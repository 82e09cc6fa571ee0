/** Errors that routes throw on purpose. The router responds with `{ error: code, … }`. */
import type { ZodType } from 'zod';

export class Refusal extends Error {
  readonly status: number;
  readonly code: string;
  readonly details: Record<string, unknown>;

  constructor(status: number, code: string, details: Record<string, unknown> = {}) {
    super(code);
    this.status = status;
    this.code = code;
    this.details = details;
  }
}

/**
 * Returns the body if it has the expected shape. Otherwise throws a refusal with status 400 and a message that names
 * the field.
 */
export function requireBody<Body>(shape: ZodType<Body>, body: unknown, code = 'request_invalid'): Body {
  const parsed = shape.safeParse(body);
  if (parsed.success) return parsed.data;
  const [issue] = parsed.error.issues;
  throw new Refusal(400, code, { message: `${issue?.path.join('.') || 'body'}: ${issue?.message}` });
}
