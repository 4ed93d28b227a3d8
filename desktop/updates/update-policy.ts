interface Copy {
  /** Installed, not run from its sources. */
  packaged: boolean
  /** Started in the tray. */
  hidden: boolean
  env: Record<string, string | undefined>
  platform: string
  /** How it was packed, as "deb". */
  packageType?: string
  windowsStore?: boolean
}

interface UpdatePolicy {
  enabled: boolean
  /** Looks for updates by itself. */
  automatic: boolean
  /** Why not. */
  reason: string
}

/** Whether a copy of the application replaces itself. */
export function updatePolicy(copy: Copy): UpdatePolicy {
  const reason = reasonAgainst(copy)
  return { enabled: !reason, automatic: !reason && !copy.hidden, reason }
}

function reasonAgainst({ packaged, windowsStore, env, platform, packageType }: Copy): string {
  if (!packaged) return 'Updates are available in installed copies of Tavro.'
  if (windowsStore) return 'The Microsoft Store keeps this copy of Tavro up to date.'
  if (env.TAVRO_DISABLE_UPDATES === '1') return 'Updates are turned off for this copy of Tavro.'
  if (platform === 'linux' && !env.APPIMAGE && packageType !== 'deb')
    return 'Updates are available in the AppImage and .deb versions of Tavro.'
  return ''
}

const UNREACHED =
  /ENOTFOUND|ECONNREFUSED|ECONNRESET|ETIMEDOUT|ENETUNREACH|EHOSTUNREACH|EAI_AGAIN|net::ERR_|UND_ERR_|timeout/i
const UNPROVEN = /signature|publisher/i
const MISSING = /\b404\b|Cannot find channel|latest.*\.yml/i

/** What a failed check means for the user. */
export function describeUpdateError(error: unknown): string {
  const text = errorText(error)
  if (UNREACHED.test(text)) return 'Tavro could not reach the update server. Check your connection and try again.'
  if (isUnproven(error)) return 'The update could not be verified, so it was not installed.'
  if (MISSING.test(text)) return 'No update is published for this system yet.'
  return 'Tavro could not check for updates. Try again later.'
}

/** It is not the maker's, or was changed on its way. */
export function isUnproven(error: unknown): boolean {
  return UNPROVEN.test(errorText(error))
}

/** With the code of the system, which stands in the cause. */
export function errorText(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  const { code } = (error.cause ?? {}) as NodeJS.ErrnoException
  return code ? `${error.message} (${code})` : error.message
}
