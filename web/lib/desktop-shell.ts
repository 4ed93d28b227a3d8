/** What the desktop application tells of itself. */
export interface DesktopAppInfo {
  version: string
  closeToTray: boolean
  /** Not every desktop has a place for icons beside the clock. */
  hasTray: boolean
  /** "win32", "darwin" or "linux" */
  platform: string
  /** Of the mail server that its user has named. */
  address?: string
}

/** Whether the page runs in the desktop application, whose browser names it. */
export function isDesktopShell(): boolean {
  return /\bTavroDesktop\/\d/.test(navigator.userAgent)
}

/** Asks the desktop application, or tells it something; nothing when it does not answer as it should. */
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
