/**
 * Errors by which the server reports that it could not read an image. After uploading the image again, the same request
 * may succeed.
 */
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { statusOf } from './jobSubmit.ts';

const SOURCE_READ_RETRY_CODES = [
  'source_asset_not_readable',
  'source_asset_not_found',
  'source_asset_not_materialized',
  'local_library_not_server_readable',
  'missing_source_asset',
  'local_asset_missing',
];
const PREPARED_SOURCE_READ_RETRY_CODES = [
  'prepared_source_asset_not_readable',
  'prepared_source_asset_not_found',
  'prepared_source_asset_not_materialized',
  'missing_prepared_source_asset',
];
const MASK_READ_RETRY_CODES = ['mask_asset_not_readable', 'missing_mask_asset'];

export const isSourceReadFailure = (error: unknown) => isReadFailure(error, SOURCE_READ_RETRY_CODES);
export const isPreparedSourceReadFailure = (error: unknown) =>
  isReadFailure(error, [...SOURCE_READ_RETRY_CODES, ...PREPARED_SOURCE_READ_RETRY_CODES]);
export const isMaskReadFailure = (error: unknown) => isReadFailure(error, MASK_READ_RETRY_CODES);

function isReadFailure(error: unknown, codes: readonly string[]): boolean {
  return statusOf(error) === 400 && codes.includes(codeOf(error) ?? '');
}
