/*
 * Gives access to the files of messages in two ways: as a blob that is read here, or as a link for
 * a download. A link is made only after the server has checked the file and returned its name,
 * size and revision. Except for inline images, replies are checked here: a malformed one causes an
 * error or, in the list of TNEF files, the loss of that entry.
 */
import type { PublicSession } from '../../shared/accounts/session.ts'
import type { ApiResponses } from '../../shared/api.ts'
import { ATTACHMENT_LIMIT } from '../../shared/lib/attachment-limit.ts'
import { isNonEmptyString, isObject, isWholeNumber } from '../../shared/lib/json.ts'
import { transferTimeout } from '../../shared/lib/transfer-time.ts'
import type { PreparedDownload, TnefFile } from '../../shared/mail/mail.ts'
import { accountApi } from './account-api.ts'
import { type Parameters, REQUEST_TIMEOUT_MS } from './request.ts'
import type { DownloadLink, FetchedFile, LiveSource } from './source.ts'

/** Loads the files and images of messages. */
export function messageFiles(session: PublicSession, accountId: string) {
  const { connection, path, get } = accountApi(session, accountId)

  const download = async (id: string, partId: string | undefined, signal?: AbortSignal): Promise<DownloadLink> => {
    // A missing part id stands for the whole message. The check comes first, because the link
    // needs its revision.
    const file = await get('mail-download-check', { id, partId }, signal)
    if (!isDownload(file)) throw new Error('The download could not be prepared. Try again.')
    const { name, size, revision } = file
    return { name, size, url: connection.url(path('mail-download', { id, partId, revision })) }
  }
  const fetchFile = async (
    route: keyof ApiResponses,
    parameters: Parameters,
    signal: AbortSignal | undefined,
    errorText: string,
  ) => {
    // The size isn't known in advance, so the time is calculated for the largest attachment.
    const timeoutMs = transferTimeout(ATTACHMENT_LIMIT, REQUEST_TIMEOUT_MS)
    return readFetchedFile(await connection.request(path(route, parameters), { signal, timeoutMs }), errorText)
  }

  return {
    inlineImage: (id, partId, signal) => get('inline-image', { id, partId }, signal),
    attachment: (id, partId, signal) =>
      fetchFile('attachment', { id, partId }, signal, 'The attachment could not be downloaded.'),
    attachmentDownload: (id, partId, signal) => download(id, partId, signal),
    originalMessage: (id, signal) => download(id, undefined, signal),
    async tnefFiles(id, partId, signal) {
      const timeoutMs = transferTimeout(ATTACHMENT_LIMIT, REQUEST_TIMEOUT_MS)
      const response = await connection.api<'tnef'>(path('tnef', { id, partId }), { signal, timeoutMs })
      // An entry with an invalid field is dropped, and the others remain. An absent list counts as
      // empty.
      return (response.files ?? []).filter(isTnefFile)
    },
    tnefFile: (id, partId, index, signal) =>
      fetchFile('tnef-file', { id, partId, index }, signal, 'The file could not be downloaded.'),
  } satisfies Partial<LiveSource>
}

async function readFetchedFile(response: Response, errorText: string): Promise<FetchedFile> {
  // The comparison is exact, so a type with parameters is rejected too.
  if (response.headers.get('content-type') !== 'application/octet-stream') throw new Error(errorText)
  // Only the encoded form of the name is read: UTF-8''Plan%20B.pdf gives "Plan B.pdf". Without it,
  // the name is "Attachment".
  const [, name] = /filename\*=UTF-8''([^;]+)/i.exec(response.headers.get('content-disposition') ?? '') ?? []
  return { name: name ? decodeURIComponent(name) : 'Attachment', blob: await readBlob(response) }
}

/** Unlike `response.blob()`, this throws the error of an interrupted response. */
async function readBlob({ body }: Response): Promise<Blob> {
  // The blob is made only after the stream has ended, so an interrupted file is never returned in
  // part. A response without a body gives an empty blob.
  const chunks: Uint8Array<ArrayBuffer>[] = []
  await body?.pipeTo(new WritableStream({ write: (chunk) => void chunks.push(chunk) }))
  return new Blob(chunks)
}

function isDownload(value: unknown): value is PreparedDownload {
  if (!isObject(value) || typeof value.name !== 'string' || !isWholeNumber(value.size)) return false
  // A revision has exactly 64 lowercase hexadecimal digits.
  return typeof value.revision === 'string' && /^[0-9a-f]{64}$/.test(value.revision)
}

function isTnefFile(value: unknown): value is TnefFile {
  if (!isObject(value)) return false
  return (
    isWholeNumber(value.index) &&
    isNonEmptyString(value.name) &&
    typeof value.mediaType === 'string' &&
    isWholeNumber(value.size)
  )
}
