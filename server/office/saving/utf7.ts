const ENCODED_RUN = /\+([A-Za-z\d+/]*)(-?)/g

/** Decodes UTF-7 (RFC 2152), in which editors send names. Returns undefined if it is invalid. */
export function decodeUtf7(value: string): string | undefined {
  try {
    return value.replace(ENCODED_RUN, (_, run: string, end: string) => {
      if (run === '' && end) return '+'
      const bytes = Buffer.from(run, 'base64')
      const isExact = run !== '' && bytes.length % 2 === 0 && bytes.toString('base64').replace(/=+$/, '') === run
      if (!isExact) throw new RangeError('No UTF-7')
      return new TextDecoder('utf-16be', { fatal: true, ignoreBOM: true }).decode(bytes)
    })
  } catch {
    return undefined
  }
}
