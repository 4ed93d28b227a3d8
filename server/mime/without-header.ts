import { endOfHeaders } from './parse.ts'

/** The message without any field of that name; every other byte stays. */
export function withoutHeader(source: Buffer, name: string): Buffer {
  const { headerEnd } = endOfHeaders(source, 0, source.length)
  const start = `(?<=^|\\n)${name.replace(/[^a-z0-9-]/gi, '')}[ \\t]*:`
  const field = new RegExp(`${start}[^\\n]*(?:\\n[ \\t][^\\n]*)*(?:\\n|$)`, 'gi')
  const head = source.toString('latin1', 0, headerEnd)
  const left = head.replace(field, '')
  return left === head ? source : Buffer.concat([Buffer.from(left, 'latin1'), source.subarray(headerEnd)])
}
