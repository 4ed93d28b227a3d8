import { endOfHeaders } from './parse.ts'

/** Removes all header fields with a name. All other bytes stay the same. */
export function withoutHeader(source: Buffer, name: string): Buffer {
  const { headerEnd } = endOfHeaders(source, 0, source.length)
  const start = `(?<=^|\\n)${name.replace(/[^a-z0-9-]/gi, '')}[ \\t]*:`
  const field = new RegExp(`${start}[^\\n]*(?:\\n[ \\t][^\\n]*)*(?:\\n|$)`, 'gi')
  const head = source.toString('latin1', 0, headerEnd)
  const remaining = head.replace(field, '')
  return remaining === head ? source : Buffer.concat([Buffer.from(remaining, 'latin1'), source.subarray(headerEnd)])
}
