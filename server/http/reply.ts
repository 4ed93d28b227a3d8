import type { ServerResponse } from 'node:http'
import { finished } from 'node:stream/promises'

/** A client whose connection stands still for this long is cut off. */
export const IDLE_TIMEOUT = 30_000

export function json(response: ServerResponse, status: number, value: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json; charset=utf-8' }).end(JSON.stringify(value))
}

export interface DownloadName {
  /** The plain name for clients that cannot read the other: "Attachment", "Download" or "File". */
  fallback: string
  name: string
}

/** The headers under which stored bytes leave as a file that no browser will ever run. */
export function downloadHeaders({ fallback, name }: DownloadName, size: number): Record<string, string | number> {
  return {
    'content-type': 'application/octet-stream',
    'content-disposition': `attachment; filename="${fallback}"; filename*=UTF-8''${percentEncoded(name)}`,
    'content-length': size,
    'content-security-policy': "sandbox; default-src 'none'",
  }
}

/** Hands out a file that is held whole. It takes up memory, and a transfer slot, until the client has it or is gone. */
export async function sendFile(
  response: ServerResponse,
  fallback: string,
  { name, bytes }: { name: string; bytes: Buffer },
): Promise<void> {
  response.setTimeout(IDLE_TIMEOUT)
  response.writeHead(200, downloadHeaders({ fallback, name }, bytes.length)).end(bytes)
  await finished(response)
}

function percentEncoded(name: string): string {
  return encodeURIComponent(name.toWellFormed()).replace(
    /[!'()*]/g,
    (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`,
  )
}

/** Fires when the browser goes away before the reply is complete. */
export function disconnectSignal(response: ServerResponse): AbortSignal {
  const controller = new AbortController()
  response.once('close', () => {
    if (!response.writableFinished) controller.abort()
  })
  return controller.signal
}
