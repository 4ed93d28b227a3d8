/*
 * Posts a file to the page's own origin with `XMLHttpRequest` and turns its events into one
 * promise. `uploadWithProgress` checks the file before and, in some browsers, after the transfer
 * that `send` makes. In `send`, a timer is restarted at every sign of progress. Success, failure
 * and cancellation all go through `finish`, which stops the timer and removes the listeners, so
 * later events can't change the outcome.
 */
import { isNonEmptyString, objectOf } from '../../shared/lib/json.ts'
import { transferTimeout } from '../../shared/lib/transfer-time.ts'
import { checkFileLength, fileChangedError, isFileReadable, READS_CHANGED_FILES } from './chosen-file.ts'
import { reportConnectionHealth } from './connection-health.ts'
import { ApiError, reportIfExpired } from './request.ts'

const STALL_TIMEOUT_MS = 30_000
const NO_CONNECTION_MESSAGE = 'The upload could not connect. Your selected file is kept here.'

/**
 * Uploads a file to the local API. Returns the server's receipt once `acceptReceipt` has confirmed that the file is
 * complete. There is no time limit, but the upload fails if there is no progress.
 */
export async function uploadWithProgress<Receipt>(...upload: Upload<Receipt>): Promise<Receipt> {
  const [, file, , , signal] = upload
  // Otherwise Safari and Firefox would wait for the missing bytes forever.
  if (!(await isFileReadable(file))) throw fileChangedError()
  try {
    // The `await` makes the check in `finally` run after the upload has ended, not right after it
    // has started.
    return await send(...upload)
  } finally {
    // An error thrown here replaces the receipt or the upload's own error. A cancelled upload
    // skips the check, so the caller still sees the cancellation.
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
  // Relative addresses resolve against the page. Another origin is refused before the file and the
  // CSRF token are sent.
  if (new URL(url, location.href).origin !== location.origin)
    return Promise.reject(new Error('The upload address is invalid.'))
  // A signal that is already aborted fires no further event, so the listener below would miss it.
  if (signal?.aborted) return Promise.reject(new DOMException('Upload cancelled.', 'AbortError'))

  const { promise, resolve, reject } = Promise.withResolvers<Receipt>()
  const request = new XMLHttpRequest()
  // Removes all listeners at once, and its aborted state marks the upload as finished.
  const listeners = new AbortController()
  let watchdog: ReturnType<typeof setTimeout>

  const fail = (status: number, code: string, message: string) => {
    if (listeners.signal.aborted) return
    // Must be read before `abort`, which discards the response. `30` gives 30, while a missing
    // header or a date gives undefined.
    const retryAfter = Number(request.getResponseHeader('retry-after')) || undefined
    finish()
    request.abort()
    if ([408, 502, 503, 504].includes(status)) reportConnectionHealth(url, 'unavailable')
    const error = new ApiError(status, code, message)
    error.retryAfter = retryAfter
    reject(error)
  }
  const finish = () => {
    clearTimeout(watchdog)
    listeners.abort()
  }
  const expectProgress = (timeoutMs = STALL_TIMEOUT_MS) => {
    clearTimeout(watchdog)
    watchdog = setTimeout(
      () => fail(408, 'FILE_UPLOAD_INTERRUPTED', 'The upload stopped responding. Try again.'),
      timeoutMs,
    )
  }
  const onLoad = () => {
    const receipt = parseReply(request.responseText)
    // While Tavro restarts, its reverse proxy responds.
    if (request.status >= 502 && !receipt.code) return fail(request.status, 'CONNECTION_FAILED', NO_CONNECTION_MESSAGE)
    // A proxy error has already returned above, so this keeps the server's own code and message if
    // it sent them.
    if (request.status < 200 || request.status > 299) {
      const code = isNonEmptyString(receipt.code) ? receipt.code : 'FILE_UPLOAD_FAILED'
      reportIfExpired(url, request.status, code)
      return fail(
        request.status,
        code,
        isNonEmptyString(receipt.message) ? receipt.message : 'The server could not accept this upload.',
      )
    }
    // A success status alone is not enough: the receipt must also pass the caller's check.
    if (!acceptReceipt(receipt))
      return fail(502, 'INVALID_FILE_UPLOAD', 'The server did not confirm the complete file. Try again.')
    finish()
    reportConnectionHealth(url, 'ready')
    // The last progress event may have reported less than the whole file.
    onProgress?.(file.size)
    resolve(receipt)
  }

  const options = { signal: listeners.signal }
  request.upload.addEventListener(
    'progress',
    ({ loaded }) => {
      // The count of sent bytes is capped at the file size, so the caller never sees more than
      // 100%.
      expectProgress()
      onProgress?.(Math.min(loaded, file.size))
    },
    options,
  )
  // Now the local API sends the file to the mail server, which takes as long again.
  request.upload.addEventListener('load', () => expectProgress(transferTimeout(file.size, STALL_TIMEOUT_MS)), options)
  // The reply has begun, so the longer wait for the mail server ends and the normal limit applies
  // again.
  request.addEventListener('progress', () => expectProgress(), options)
  request.addEventListener('load', onLoad, options)
  request.addEventListener(
    'error',
    async () => {
      // Browsers report the same error if the file has changed since it was chosen.
      if (await isFileReadable(file)) fail(503, 'CONNECTION_FAILED', NO_CONNECTION_MESSAGE)
      else {
        // Bypasses `fail`, because a changed file says nothing about the connection and must not
        // mark it as unavailable.
        finish()
        reject(fileChangedError())
      }
    },
    options,
  )
  // Status 0 is not among those that report the connection as unavailable.
  signal?.addEventListener('abort', () => fail(0, 'UPLOAD_CANCELLED', 'Upload cancelled.'), options)

  onProgress?.(0)
  // Starts the timer before the request, so a connection that never makes progress also ends.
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

/**
 * A body that isn't JSON, such as a proxy's HTML page, gives an empty object. With a status from
 * 502 up, the missing `code` then counts as no connection.
 */
function parseReply(body: string): Record<string, unknown> {
  try {
    const reply: unknown = JSON.parse(body)
    return objectOf(reply)
  } catch {
    return {}
  }
}
