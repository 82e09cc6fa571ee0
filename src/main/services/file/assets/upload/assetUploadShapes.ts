/** Schemas that the journal, the server calls and the upload requests share. */
import { z } from 'zod';
import { uuid, wholeNumber } from '../../../../../shared/records/shapes.ts';

export const fileExt = z.string().regex(/^[a-z0-9]{1,10}$/);
export const mimeType = z
  .string()
  .max(128)
  .refine((type) => type === type.trim().toLowerCase());
/** The capabilities of upload leases have a fixed length. */
export const uploadCapability = z.string().regex(/^[\w-]{88}$/);
export const accountScope = z.strictObject({ userId: uuid, generation: wholeNumber() });
