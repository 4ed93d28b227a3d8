import type { StagedFile, UploadStage } from '../../../shared/files/file-uploads.ts'
import { ApiError } from '../../api/request.ts'
import type { StagedUploads } from '../../api/staged-uploads.ts'
import { resumeStagedUpload } from './resume-staged-upload.ts'
import type { BringBytes, UploadRow, UploadRun } from './upload-run.ts'

/** Sends files in chunks that the server keeps: what breaks off goes on, also in another page. */
export function stagedBytes({ accountId, stop, nameOf }: UploadRun, stages: StagedUploads): BringBytes {
  const register = async (row: UploadRow): Promise<UploadStage> => {
    const { id, file, parentId, replaced } = row
    if (row.kept || !file) return (await stages.evidence(accountId, id, stop)).item
    const name = nameOf(row).normalize()
    const described: StagedFile = {
      name,
      parentId,
      size: file.size,
      lastModified: file.lastModified,
      mediaType: file.type || 'application/octet-stream',
      ...(replaced?.name.normalize() === name && { replacement: { id: replaced.id, revision: replaced.revision } }),
    }
    try {
      return await stages.create(accountId, id, described, stop)
    } catch (error) {
      // The answer to an earlier try was lost, and the name has changed since.
      if (error instanceof ApiError && error.code === 'FILE_STAGE_CHANGED')
        return (await stages.evidence(accountId, id, stop)).item
      throw error
    }
  }
  return async (row, change) => {
    const { id, file } = row
    let stage = await register(row)
    change({ kept: true, sent: stage.received })
    const rename = async (always = false) => {
      const name = nameOf(row).normalize()
      if (always || name !== stage.name) stage = await stages.rename(accountId, id, name)
    }
    // One that was refused may be saved after all, also under this name: there may be room for it by now.
    await rename(stage.phase === 'rejected' && !stage.replacement)
    stage = await resumeStagedUpload(stages, accountId, stage, file, stop, (sent, phase) => change({ sent, phase }))
    // It may have been typed while the bytes were on their way.
    await rename()
    change({ sent: stage.size, phase: 'saving' })
    return async (source) => {
      const result = await source.stages!.publish(accountId, id)
      // The receipt has served: only what was saved without anybody waiting is still told later.
      source.stages!.discard(accountId, id).catch(() => {})
      return result
    }
  }
}
