import type { PublicSession } from '../../shared/accounts/session.ts'
import type { ShareAction } from '../../shared/accounts/sharing.ts'
import type { FileAction, FileItem, FileListOptions, UploadReceipt } from '../../shared/files/files.ts'
import { isNonEmptyString, isObject } from '../../shared/lib/json.ts'
import { transferTimeout } from '../../shared/lib/transfer-time.ts'
import { documentEditor } from './document-editor.ts'
import { folderUploads } from './folder-uploads.ts'
import { REQUEST_TIMEOUT, withParameters } from './request.ts'
import { sessionApi } from './session-api.ts'
import { stagedUploads } from './staged-uploads.ts'
import { uploadWithProgress } from './upload.ts'

/** The files of a sign-in, which can have several accounts: each call names the one that it is for. */
export type FilesSource = ReturnType<typeof filesSource>

/** A file as the user saw it. */
type SeenFile = Pick<FileItem, 'id' | 'revision'>

/** A file on its way to the mail server: where it will lie, or whose contents it takes the place of. */
export interface FileUpload {
  file: File
  name: string
  parentId: string | null
  replaced?: SeenFile
}

/** A change is waited for as long as it takes: what was sent can no longer be called back. */
const AS_LONG_AS_IT_TAKES = 0
/** Thousands of files are looked through. */
const EXPORT_TIMEOUT = 300_000

export function filesSource(session: PublicSession) {
  const { connection, get, post } = sessionApi(session)

  return {
    accounts: session.fileAccounts,
    primaryAccountId: session.primaryFileAccountId,

    list: (accountId: string, wanted: FileListOptions, signal?: AbortSignal) =>
      get('files', { accountId, ...wanted }, signal),
    inspect: async (accountId: string, id: string, signal?: AbortSignal) =>
      (await get('file-inspect', { accountId, id }, signal)).node,
    collection: (accountId: string, ids: string[], signal?: AbortSignal) =>
      post('file-collection', { accountId, ids }, signal),

    /** Prepares a link that the browser itself downloads. */
    download: async (accountId: string, { id, revision }: SeenFile, signal?: AbortSignal) => {
      const file = { accountId, id, revision }
      const { name } = await get('file-download-check', file, signal)
      return { name, url: connection.url(withParameters('file-download', file)) }
    },
    /** The bytes of a file that is shown in the page. */
    content: (accountId: string, { id, revision, size }: SeenFile & Pick<FileItem, 'size'>, signal?: AbortSignal) => {
      const timeoutMs = transferTimeout(size ?? 0, REQUEST_TIMEOUT)
      return connection.request(withParameters('file-download', { accountId, id, revision }), { signal, timeoutMs })
    },
    /** The first bytes of a file that has more. */
    beginning: async (accountId: string, { id, revision }: SeenFile, bytes: number, signal?: AbortSignal) => {
      const headers = { range: `bytes=0-${bytes - 1}` }
      const reply = await connection.request(withParameters('file-download', { accountId, id, revision }), {
        signal,
        headers,
      })
      if (reply.status === 206) return reply.arrayBuffer()
      await reply.body?.cancel()
      throw new Error('This mail server gives whole files only.')
    },

    /** Prepares several files, and folders with all that is in them, as one archive that the browser itself downloads. */
    exportSelection: async (accountId: string, ids: string[], signal?: AbortSignal) => {
      const { ticket, ...prepared } = await post('file-export-prepare', { accountId, ids }, signal, EXPORT_TIMEOUT)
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
    save: (accountId: string, action: FileAction) =>
      post('file-action', { accountId, action }, undefined, AS_LONG_AS_IT_TAKES),
    /** Up to `MOST_FILE_ACTIONS` in one request, each with an outcome of its own, in their order. */
    saveAll: async (accountId: string, actions: FileAction[]) =>
      (await post('file-actions', { accountId, actions }, undefined, AS_LONG_AS_IT_TAKES)).outcomes,

    /** For uploads that outlast the page: absent where the server stores nothing. */
    stages: session.fileStagesAvailable ? stagedUploads(session) : undefined,
    folders: session.fileFoldersAvailable && session.fileStagesAvailable ? folderUploads(session) : undefined,
    /** Absent where documents have no editor. */
    office: session.officeEditorOrigins?.length ? documentEditor(session, session.officeEditorOrigins) : undefined,

    sharing: (accountId: string) => ({
      load: (id: string, signal?: AbortSignal) => get('file-sharing', { accountId, id }, signal),
      people: (_: string, query: string, signal?: AbortSignal) => get('file-people', { accountId, query }, signal),
      save: (action: ShareAction) => post('file-share', { accountId, action }, undefined, AS_LONG_AS_IT_TAKES),
    }),
  }
}
