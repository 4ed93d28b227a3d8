import type { PublicSession } from '../../shared/accounts/session.ts'
import type { FileItem } from '../../shared/files/files.ts'
import type { OfficeLaunch } from '../../shared/files/office.ts'
import { sessionApi } from './session-api.ts'

type Document = Pick<FileItem, 'id' | 'revision'>

/** Opens documents in the office editor that the administrator runs next to the server. */
export function documentEditor(session: PublicSession, origins: string[]) {
  const { get, post } = sessionApi(session)
  return {
    /** The origins that the editor may be loaded from. */
    origins,
    options: (accountId: string, { id, revision }: Document, signal?: AbortSignal) =>
      get('office-options', { accountId, id, revision }, signal),
    launch: (accountId: string, { id, revision }: Document, action: OfficeLaunch['action'], signal?: AbortSignal) =>
      post('office-launch', { accountId, id, revision, action, language: navigator.language }, signal),
  }
}
