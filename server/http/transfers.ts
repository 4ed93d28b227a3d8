import { setTimeout as sleep } from 'node:timers/promises'
import { ATTACHMENT_LIMIT } from '../../shared/lib/attachment-limit.ts'
import { Failure } from '../lib/failure.ts'
import { isOutsider } from '../lib/outsiders.ts'
import { isSameUser, type SignInOwner } from './same-user.ts'

/** How long a new transfer waits until others have finished. */
const START_TIMEOUT_MS = 10_000
/** How long a transfer waits for more memory. It is longer, since the file has already arrived. */
const MEMORY_TIMEOUT_MS = 120_000
const BUSY = 'Another file is transferring. Try again shortly.'
/** Files up to this size don't count for the memory limits. */
const SMALL_FILE = 1_048_576

interface TransferLimits {
  /** Includes streamed files, which need hardly any memory. */
  transfers: number
  /** The total size of the files in memory. */
  bytes: number
}

const TOTAL_LIMITS: TransferLimits = { transfers: 400, bytes: 419_430_400 }
/** Leaves half of it to everybody else. */
const OUTSIDER_LIMITS: TransferLimits = { transfers: TOTAL_LIMITS.transfers / 2, bytes: TOTAL_LIMITS.bytes / 2 }
/** Enough to attach a photo during long transfers on several devices. */
const USER_LIMITS: TransferLimits = { transfers: 10, bytes: 3 * ATTACHMENT_LIMIT }

export interface TransferOptions {
  /** Shown to the user if too many other files are being transferred. */
  message?: string
  /** How much of the file will be in memory at the same time. 0 for a streamed file. */
  bufferedBytes?: number
}

interface RunningTransfer {
  session: SignInOwner
  bufferedBytes: number
}

export interface Transfer {
  /** Sets how much of the file is in memory. Waits until there is room for more than before. */
  reserveMemory(bytes: number): Promise<void>
  end(): void
}

/** Limits how many files are transferred at the same time, and how much memory they need. */
export class Transfers {
  readonly #running = { upload: new Set<RunningTransfer>(), download: new Set<RunningTransfer>() }
  #changed = Promise.withResolvers<void>()

  /** Starts a transfer as soon as the limits allow it. The caller has to end it. */
  async begin(
    kind: 'upload' | 'download',
    session: SignInOwner,
    code: string,
    { message = BUSY, bufferedBytes = 0 }: TransferOptions = {},
  ): Promise<Transfer> {
    const running = this.#running[kind]
    const transfer: RunningTransfer = { session, bufferedBytes }
    const reserve = async (bytes: number, timeoutMs: number) => {
      const tryToReserve = () => {
        if (!isWithinLimits(running, transfer, bytes)) return false
        transfer.bufferedBytes = bytes
        running.add(transfer)
        return true
      }
      if (!(await this.#retryOnChange(tryToReserve, timeoutMs))) throw new Failure(429, code, message)
    }
    await reserve(bufferedBytes, START_TIMEOUT_MS)
    return {
      reserveMemory: async (bytes) => {
        if (bytes > transfer.bufferedBytes) return reserve(bytes, MEMORY_TIMEOUT_MS)
        transfer.bufferedBytes = bytes
        this.#notifyWaiting()
      },
      end: () => {
        if (running.delete(transfer)) this.#notifyWaiting()
      },
    }
  }

  /** Repeats an attempt each time another transfer needs less memory or ends. Returns false after the timeout. */
  async #retryOnChange(attempt: () => boolean, timeoutMs: number): Promise<boolean> {
    if (attempt()) return true
    const waiting = new AbortController()
    const timeout = sleep(timeoutMs, true, { signal: waiting.signal, ref: false }).catch(() => true)
    while (!attempt()) if (await Promise.race([this.#changed.promise, timeout])) return false
    waiting.abort()
    return true
  }

  #notifyWaiting(): void {
    const changed = this.#changed
    this.#changed = Promise.withResolvers()
    changed.resolve()
  }
}

/** Whether a transfer may have so many bytes in memory. */
function isWithinLimits(running: Iterable<RunningTransfer>, transfer: RunningTransfer, bytes: number): boolean {
  const others = Array.from(running).filter((other) => other !== transfer)
  const ofUser = others.filter(({ session }) => isSameUser(session, transfer.session))
  const ofOutsiders = isOutsider(transfer.session) ? others.filter(({ session }) => isOutsider(session)) : []
  const fits = (transfers: RunningTransfer[], limits: TransferLimits) =>
    transfers.length < limits.transfers &&
    (bytes <= SMALL_FILE || transfers.reduce((sum, { bufferedBytes }) => sum + bufferedBytes, bytes) <= limits.bytes)
  return fits(others, TOTAL_LIMITS) && fits(ofOutsiders, OUTSIDER_LIMITS) && fits(ofUser, USER_LIMITS)
}
