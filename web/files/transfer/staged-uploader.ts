import type { StagedFile, UploadStage } from '../../../shared/files/file-uploads.ts'
import { ApiError } from '../../api/request.ts'
import type { StagedUploads } from '../../api/staged-uploads.ts'
import { modifiedTime, resumeStagedUpload } from './resume-staged-upload.ts'
import type { SendContents, UploadRow, UploadRun } from './upload-files.ts'

/**
 * Sends files in chunks, which the server stores. So an interrupted upload can be resumed, even after the page was
 * closed.
 */
export function stagedUploader({ accountId, stop, nameOf }: UploadRun, stages: StagedUploads): SendContents {
  const register = async (row: UploadRow): Promise<UploadStage> => {
    const { id, file, parentId, replaced } = row
    if (row.isStored || !file) return (await stages.evidence(accountId, id, stop)).item
    const name = nameOf(row).normalize()
    const stagedFile: StagedFile = {
      name,
      parentId,
      size: file.size,
      lastModified: modifiedTime(file),
      mediaType: file.type || 'application/octet-stream',
      ...(replaced?.name.normalize() === name && { replacement: { id: replaced.id, revision: replaced.revision } }),
    }
    try {
      return await stages.create(accountId, id, stagedFile, stop)
    } catch (error) {
      // The response to an earlier attempt was lost, and the name has changed since.
      if (error instanceof ApiError && error.code === 'FILE_STAGE_CHANGED')
        return (await stages.evidence(accountId, id, stop)).item
      throw error
    }
  }
  return async (row, change) => {
    const { id, file } = row
    let stage = await register(row)
    change({ isStored: true, sent: stage.received })
    const rename = async (force = false) => {
      const name = nameOf(row).normalize()
      if (force || name !== stage.name) stage = await stages.rename(accountId, id, name)
    }
    // The cause of a rejection may be gone by now. Renaming the upload, even to the same name, allows another attempt.
    await rename(stage.phase === 'rejected' && !stage.replacement)
    stage = await resumeStagedUpload(stages, accountId, stage, file, stop, (sent, phase) => change({ sent, phase }))
    // The user may have changed the name during the upload.
    await rename()
    change({ sent: stage.size, phase: 'saving' })
    return async (source) => {
      const result = await source.stages!.publish(accountId, id)
      // The receipt is no longer needed, since the result has arrived.
      source.stages!.discard(accountId, id).catch(() => {})
      return result
    }
  }
}
