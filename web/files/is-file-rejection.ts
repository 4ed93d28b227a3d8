import { hasErrorCode } from '../api/unconfirmed-write.ts'

/**
 * Whether an error means that a change of a file was rejected, so nothing was written. After all other errors, the page
 * sends the same action again to find out whether it succeeded.
 */
export const isFileRejection = hasErrorCode([
  'FILES_CHANGED',
  'FILE_EXISTS',
  'FILE_NOT_EMPTY',
  'FILE_NOT_FOUND',
  'FILE_PERMISSION',
  'FILE_QUOTA',
  'INVALID_FILE_ACTION',
  'INVALID_FILE_NAME',
  'INVALID_FILE_TYPE',
  'INVALID_FILE_DESTINATION',
  'FILE_REJECTED',
  'FILE_UPLOAD_EXPIRED',
  'FILE_UPLOAD_DISABLED',
  'FILE_STAGE_EXPIRED',
  'FILE_STAGE_CHANGED',
  'FILE_TOO_LARGE',
  'FOLDER_PARENT_PENDING',
  'FOLDER_PLAN_CHANGED',
  'FOLDER_PLAN_MISSING',
  'FILE_CYCLE',
  'FILE_WRITES_DISABLED',
  'FILE_TRANSFER_BUSY',
  'FILE_OPERATION_LIMIT',
  'OFFICE_LOCK_MISMATCH',
])
