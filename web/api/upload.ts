import { asObject, isNonEmptyString } from '../../shared/lib/json.ts'
import { transferTimeout } from '../../shared/lib/transfer-time.ts'
import { checkFileLength, fileChangedError, isFileReadable, READS_CHANGED_FILES } from './chosen-file.ts'
import { reportConnectionHealth } from './connection-health.ts'
import { ApiError, reportIfExpired } from './request.ts'

const STALL_TIMEOUT = 30_000

/**
 * Sends a file to an address of the local API and gives the server's receipt, once `acceptReceipt` agrees that it covers
 * the whole file. There is no limit to the whole time; an upload ends when nothing moves.
 */
export async function uploadWithProgress<Receipt>(...upload: Upload<Receipt>): Promise<Receipt> {
  const [, file, , , signal] = upload
  // Safari and Firefox would wait for the missing bytes.
  if (!(await isFileReadable(file))) throw fileChangedError()
  try {
    return await send(...upload)
  } finally {
    if (READS_CHANGED_FILES && file instanceof File && !signal?.aborted) await checkFileLength(file, signal)
  }
}

type Upload<Receipt> = [
  url: string,
  file: Blob,
  csrf: string,
  acceptReceipt: (receipt: unknown) => receipt is Receipt,
  signal?: AbortSignal,
  onProgress?: (bytes: number) => void,
]

function send<Receipt>(...[url, file, csrf, acceptReceipt, signal, onProgress]: Upload<Receipt>): Promise<Receipt> {
  if (new URL(url, location.href).origin !== location.origin)
    return Promise.reject(new Error('The upload address is invalid.'))
  if (signal?.aborted) return Promise.reject(new DOMException('Upload cancelled.', 'AbortError'))

  const { promise, resolve, reject } = Promise.withResolvers<Receipt>()
  const request = new XMLHttpRequest()
  const ended = new AbortController()
  let watchdog: ReturnType<typeof setTimeout>

  const fail = (status: number, code: string, message: string) => {
    if (ended.signal.aborted) return
    const retryAfter = Number(request.getResponseHeader('retry-after')) || undefined
    end()
    request.abort()
    if ([408, 502, 503, 504].includes(status)) reportConnectionHealth(url, 'unavailable')
    const failure = new ApiError(status, code, message)
    failure.retryAfter = retryAfter
    reject(failure)
  }
  const end = () => {
    clearTimeout(watchdog)
    ended.abort()
  }
  const expectProgress = (within = STALL_TIMEOUT) => {
    clearTimeout(watchdog)
    watchdog = setTimeout(
      () => fail(408, 'FILE_UPLOAD_INTERRUPTED', 'The upload stopped responding. Try again.'),
      within,
    )
  }
  const settle = () => {
    const receipt = parseReply(request.responseText)
    if (request.status < 200 || request.status > 299) {
      const code = isNonEmptyString(receipt.code) ? receipt.code : 'FILE_UPLOAD_FAILED'
      reportIfExpired(url, request.status, code)
      return fail(
        request.status,
        code,
        isNonEmptyString(receipt.message) ? receipt.message : 'The server could not accept this upload.',
      )
    }
    if (!acceptReceipt(receipt))
      return fail(502, 'INVALID_FILE_UPLOAD', 'The server did not confirm the complete file. Try again.')
    end()
    reportConnectionHealth(url, 'ready')
    onProgress?.(file.size)
    resolve(receipt)
  }

  const listening = { signal: ended.signal }
  request.upload.addEventListener(
    'progress',
    ({ loaded }) => {
      expectProgress()
      onProgress?.(Math.min(loaded, file.size))
    },
    listening,
  )
  // The local API now passes the file on to the mail server, which takes as long again.
  request.upload.addEventListener('load', () => expectProgress(transferTimeout(file.size, STALL_TIMEOUT)), listening)
  request.addEventListener('progress', () => expectProgress(), listening)
  request.addEventListener('load', settle, listening)
  request.addEventListener(
    'error',
    async () => {
      // A file that was saved again since it was chosen fails just so.
      if (await isFileReadable(file))
        fail(503, 'CONNECTION_FAILED', 'The upload could not connect. Your selected file is kept here.')
      else {
        end()
        reject(fileChangedError())
      }
    },
    listening,
  )
  signal?.addEventListener('abort', () => fail(0, 'UPLOAD_CANCELLED', 'Upload cancelled.'), listening)

  onProgress?.(0)
  expectProgress()
  try {
    request.open('POST', url)
    request.setRequestHeader('content-type', 'application/octet-stream')
    request.setRequestHeader('x-tavro-csrf', csrf)
    request.send(file)
  } catch {
    fail(503, 'CONNECTION_FAILED', 'The upload could not start. Your selected file is kept here.')
  }
  return promise
}

function parseReply(body: string): Record<string, unknown> {
  try {
    const reply: unknown = JSON.parse(body)
    return asObject(reply)
  } catch {
    return {}
  }
}
