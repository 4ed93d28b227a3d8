import type { IncomingMessage, ServerResponse } from 'node:http'
import { limitError } from '../server/jmap-host/errors.ts'

export interface Reply {
  status: number
  headers: Record<string, string | string[]>
  body: Buffer
  /** A fault: the connection is closed after this many bytes of the body. */
  breakAfter?: number
  /** Writes the body while the connection is open. */
  stream?: (response: ServerResponse) => void
}

export function reply(status: number, body: string | Buffer, headers: Reply['headers'] = {}): Reply {
  return { status, headers, body: Buffer.from(body) }
}

export function json(status: number, value: unknown, headers: Reply['headers'] = {}): Reply {
  return reply(status, JSON.stringify(value), { 'content-type': 'application/json; charset=utf-8', ...headers })
}

export function redirect(status: number, location: string): Reply {
  return reply(status, '', { location })
}

/** Reads the body of a request. Throws as soon as it exceeds the limit. */
export async function readBody(request: IncomingMessage, maxSize: number, limitName: string): Promise<Buffer> {
  const chunks: Buffer[] = []
  let length = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    length += chunk.length
    if (length > maxSize) throw limitError(limitName)
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}
