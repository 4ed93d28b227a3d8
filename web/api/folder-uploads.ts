import type { PublicSession } from '../../shared/accounts/session.ts'
import type { FolderPlan } from '../../shared/files/folder-uploads.ts'
import { sessionApi } from './session-api.ts'

export type FolderUploads = ReturnType<typeof folderUploads>

/** Uploads of entire folders. The server stores the progress of each file. */
export function folderUploads(session: PublicSession) {
  const { get, post } = sessionApi(session)
  return {
    list: async (accountId: string, signal?: AbortSignal) =>
      (await get('file-folder-plans', { accountId }, signal)).items,
    get: (accountId: string, id: string) => get('file-folder-plan', { accountId, id }),
    create: (accountId: string, id: string, plan: FolderPlan, signal?: AbortSignal) =>
      post('file-folder-create', { accountId, id, plan }, signal),
    /**
     * Creates a folder or saves a file. No timeout. If the content of a file is missing, the result says that it has to
     * be uploaded first.
     */
    advance: (accountId: string, id: string, entryId: string) =>
      post('file-folder-advance', { accountId, id, entryId }, undefined, 0),
    skip: (accountId: string, id: string, entryId: string, revision: string) =>
      post('file-folder-skip', { accountId, id, entryId, revision }),
    discard: (accountId: string, id: string, revision: string) =>
      post('file-folder-discard', { accountId, id, revision }),
  }
}
