interface Installation {
  /** False if the application runs from its sources. */
  packaged: boolean
  /** Whether the application was started in the tray, without a window. */
  hidden: boolean
  env: Record<string, string | undefined>
  platform: string
  /** The format of the package, such as "deb". */
  packageType?: string
  windowsStore?: boolean
}

interface UpdatePolicy {
  enabled: boolean
  /** Whether to check for updates regularly, not only on request. */
  automatic: boolean
  /** Why updates are disabled. Empty if they are enabled. */
  reason: string
}

/** Decides whether an installation updates itself. */
export function updatePolicy(copy: Installation): UpdatePolicy {
  const reason = reasonDisabled(copy)
  return { enabled: !reason, automatic: !reason && !copy.hidden, reason }
}

function reasonDisabled({ packaged, windowsStore, env, platform, packageType }: Installation): string {
  if (!packaged) return 'Updates are available in installed copies of Tavro.'
  if (windowsStore) return 'The Microsoft Store keeps this copy of Tavro up to date.'
  if (env.TAVRO_DISABLE_UPDATES === '1') return 'Updates are turned off for this copy of Tavro.'
  if (platform === 'linux' && !env.APPIMAGE && packageType !== 'deb')
    return 'Updates are available in the AppImage and .deb versions of Tavro.'
  return ''
}

const CONNECTION_ERRORS =
  /ENOTFOUND|ECONNREFUSED|ECONNRESET|ETIMEDOUT|ENETUNREACH|EHOSTUNREACH|EAI_AGAIN|net::ERR_|UND_ERR_|timeout/i
const VERIFICATION_ERRORS = /signature|publisher/i
const NOT_FOUND_ERRORS = /\b404\b|Cannot find channel|latest.*\.yml/i

/** Returns the message for the user when checking for updates or downloading one has failed. */
export function describeUpdateError(error: unknown): string {
  const text = errorText(error)
  if (CONNECTION_ERRORS.test(text))
    return 'Tavro could not reach the update server. Check your connection and try again.'
  if (isVerificationError(error)) return 'The update could not be verified, so it was not installed.'
  if (NOT_FOUND_ERRORS.test(text)) return 'No update is published for this system yet.'
  return 'Tavro could not check for updates. Try again later.'
}

/** Whether an update was rejected because it may have been forged. */
export function isVerificationError(error: unknown): boolean {
  return VERIFICATION_ERRORS.test(errorText(error))
}

/** Returns the message of an error with the system's error code, which `fetch` hides in the cause. */
export function errorText(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  const { code } = (error.cause ?? {}) as NodeJS.ErrnoException
  return code ? `${error.message} (${code})` : error.message
}
