/** Information about the desktop application. */
export interface DesktopAppInfo {
  version: string
  closeToTray: boolean
  /** Whether this desktop has a system tray. */
  hasTray: boolean
  /** "win32", "darwin" or "linux" */
  platform: string
  /** The address of the mail server, if the user has entered one. */
  address?: string
}

/** Whether the page runs in the desktop application. Its browser adds this name to the user agent. */
export function isDesktopShell(): boolean {
  return /\bTavroDesktop\/\d/.test(navigator.userAgent)
}

/** Sends a request to the desktop application. `data` is undefined unless it responds with JSON. */
export async function callDesktopApp<Data = unknown>(
  name: 'app' | 'action' | 'configure' | 'settings' | 'window',
  body?: object,
  signal?: AbortSignal,
): Promise<{ ok: boolean; data?: Data }> {
  const postOptions = { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }
  try {
    const response = await fetch(`/desktop/${name}`, { cache: 'no-store', signal, ...(body && postOptions) })
    const isJson = response.headers.get('content-type')?.includes('json')
    return { ok: response.ok, data: isJson ? ((await response.json()) as Data) : undefined }
  } catch {
    return { ok: false }
  }
}
