import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { perUser } from '../../jmap/per-sign-in.ts'
import { Failure, type UploadLimits } from '../../lib/failure.ts'

const HOUR_MS = 3_600_000
/** The part of the mail server's upload limits that imports use. */
const SHARE = 0.7
/**
 * At the end of each hour, imports also use what the user has left. This shows whether the operator has raised the
 * limits.
 */
const FINAL_PHASE_MS = 2 * 60_000

interface Usage extends UploadLimits {
  /** Unknown until an import has reached a limit. */
  limits?: UploadLimits | undefined
  /** When the mail server starts to count again. */
  periodEnd: number
}

/** What a user's imports have uploaded in the current hour. */
const usages = perUser<Usage>(() => ({ periodEnd: 0, files: 0, bytes: 0 }))

/**
 * Uploads a message file, unless imports have used their share of the mail server's limits. Since an import can take
 * days, the user needs the rest to attach files.
 */
export async function uploadWithinShare<Result>(
  session: JmapDiscovery,
  { size, now }: { size: number; now: number },
  upload: () => Promise<Result>,
): Promise<Result> {
  const usage = usages(session)
  const { limits, periodEnd } = usage
  if (limits && now >= periodEnd) {
    const hours = Math.floor((now - periodEnd) / HOUR_MS) + 1
    Object.assign(usage, { periodEnd: periodEnd + hours * HOUR_MS, files: 0, bytes: 0 })
  }
  const isOverShare = limits && (usage.files >= limits.files * SHARE || usage.bytes + size > limits.bytes * SHARE)
  const waitMs = usage.periodEnd - FINAL_PHASE_MS - now
  // A single file may be larger than the share.
  if (isOverShare && usage.files > 0 && waitMs > 0) {
    const failure = new Failure(429, 'FILE_UPLOAD_LIMIT', 'The server is limiting uploads. Wait and try again.')
    throw Object.assign(failure, { retryAfter: Math.ceil(waitMs / 1000) })
  }
  usage.files++
  usage.bytes += size
  try {
    const result = await upload()
    if (limits && (usage.files > limits.files || usage.bytes > limits.bytes)) usage.limits = undefined
    return result
  } catch (error) {
    if (error instanceof Failure && error.uploadLimits && error.retryAfter)
      Object.assign(usage, { limits: error.uploadLimits, periodEnd: now + error.retryAfter * 1000 })
    throw error
  }
}
