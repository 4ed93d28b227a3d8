import type { PublicSession } from '../../shared/accounts/session.ts'
import type { ShareAction } from '../../shared/accounts/sharing.ts'
import type { FileAction, FileItem, FileListOptions, UploadReceipt } from '../../shared/files/files.ts'
import { isNonEmptyString, isObject } from '../../shared/lib/json.ts'
import { transferTimeout } from '../../shared/lib/transfer-time.ts'
import { documentEditor } from './document-editor.ts'
import { folderUploads } from './folder-uploads.ts'
import { REQUEST_TIMEOUT_MS, withParameters } from './request.ts'
import { sessionApi } from './session-api.ts'
import { stagedUploads } from './staged-uploads.ts'
import { uploadWithProgress } from './upload.ts'

/** The files of a sign-in. It can have several accounts, so each call names one. */
export type FilesSource = ReturnType<typeof filesSource>

/** Identifies a file in the version that the user has seen. */
type FileVersion = Pick<FileItem, 'id' | 'revision'>

/** An upload to the mail server: either a new file in a folder, or the new content of an existing file. */
export interface FileUpload {
  file: File
  name: string
  parentId: string | null
  replaced?: FileVersion
}

/** Changes have no timeout, because they can't be canceled once they are sent. */
const NO_TIMEOUT = 0
/** Preparing an export can read thousands of files. */
const EXPORT_TIMEOUT_MS = 300_000

export function filesSource(session: PublicSession) {
  const { connection, get, post } = sessionApi(session)

  return {
    accounts: session.fileAccounts,
    primaryAccountId: session.primaryFileAccountId,

    list: (accountId: string, options: FileListOptions, signal?: AbortSignal) =>
      get('files', { accountId, ...options }, signal),
    inspect: async (accountId: string, id: string, signal?: AbortSignal) =>
      (await get('file-inspect', { accountId, id }, signal)).node,
    collection: (accountId: string, ids: string[], signal?: AbortSignal) =>
      post('file-collection', { accountId, ids }, signal),

    /** Prepares a link for the browser's own download manager. */
    download: async (accountId: string, { id, revision }: FileVersion, signal?: AbortSignal) => {
      const file = { accountId, id, revision }
      const { name } = await get('file-download-check', file, signal)
      return { name, url: connection.url(withParameters('file-download', file)) }
    },
    /** Loads a file that is shown in the page. */
    content: (
      accountId: string,
      { id, revision, size }: FileVersion & Pick<FileItem, 'size'>,
      signal?: AbortSignal,
    ) => {
      const timeoutMs = transferTimeout(size ?? 0, REQUEST_TIMEOUT_MS)
      return connection.request(withParameters('file-download', { accountId, id, revision }), { signal, timeoutMs })
    },
    /** Loads the first bytes of a larger file. */
    beginning: async (accountId: string, { id, revision }: FileVersion, bytes: number, signal?: AbortSignal) => {
      const headers = { range: `bytes=0-${bytes - 1}` }
      const response = await connection.request(withParameters('file-download', { accountId, id, revision }), {
        signal,
        headers,
      })
      if (response.status === 206) return response.arrayBuffer()
      await response.body?.cancel()
      throw new Error('This mail server can only send complete files.')
    },

    /** Prepares files and entire folders as one archive for the browser's own download manager. */
    exportSelection: async (accountId: string, ids: string[], signal?: AbortSignal) => {
      const { ticket, ...prepared } = await post('file-export-prepare', { accountId, ids }, signal, EXPORT_TIMEOUT_MS)
      return { ...prepared, url: connection.url(withParameters('file-export', { accountId, ticket })) }
    },

    upload: (
      accountId: string,
      { file, name, parentId, replaced }: FileUpload,
      signal?: AbortSignal,
      onProgress?: (bytes: number) => void,
    ) => {
      const parameters = {
        accountId,
        parentId: parentId ?? '',
        name,
        type: file.type || 'application/octet-stream',
        size: file.size,
        ...(replaced && { replaceId: replaced.id, revision: replaced.revision }),
      }
      const isReceipt = (value: unknown): value is UploadReceipt =>
        isObject(value) && isNonEmptyString(value.uploadId) && value.size === file.size
      const url = connection.url(withParameters('file-upload', parameters))
      return uploadWithProgress(url, file, session.csrf, isReceipt, signal, onProgress)
    },
    save: (accountId: string, action: FileAction) => post('file-action', { accountId, action }, undefined, NO_TIMEOUT),
    /** Sends up to `MAX_FILE_ACTIONS` actions in one request, and returns their outcomes in the same order. */
    saveAll: async (accountId: string, actions: FileAction[]) =>
      (await post('file-actions', { accountId, actions }, undefined, NO_TIMEOUT)).outcomes,

    /** Uploads that continue after the page was closed. Undefined if the server has no storage for them. */
    stages: session.fileStagesAvailable ? stagedUploads(session) : undefined,
    folders: session.fileFoldersAvailable && session.fileStagesAvailable ? folderUploads(session) : undefined,
    /** Undefined if there is no office editor. */
    office: session.officeEditorOrigins?.length ? documentEditor(session, session.officeEditorOrigins) : undefined,

    sharing: (accountId: string) => ({
      load: (id: string, signal?: AbortSignal) => get('file-sharing', { accountId, id }, signal),
      people: (_: string, query: string, signal?: AbortSignal) => get('file-people', { accountId, query }, signal),
      save: (action: ShareAction) => post('file-share', { accountId, action }, undefined, NO_TIMEOUT),
    }),
  }
}
