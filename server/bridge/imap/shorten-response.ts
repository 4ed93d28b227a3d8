/** A response before it is parsed: the text, and the literals that are announced in it. */
export interface RawResponse {
  payload: Buffer
  literals: Buffer[]
}

/** Up to this size, ImapFlow parses a response quickly enough. */
const LONG_RESPONSE = 262_144
/** No honest server sends a longer response, except for lists of UIDs. */
const MAX_RESPONSE = 1_048_576
const STRUCTURE = 'BODYSTRUCTURE '
const [QUOTE, BACKSLASH, OPEN, CLOSE, LITERAL] = Buffer.from('"\\(){')

/** Returns a response that can be parsed quickly, whatever message it is about. Undefined if that isn't possible. */
export function shortenResponse(response: RawResponse): RawResponse | undefined {
  const { payload } = response
  if (payload.length <= LONG_RESPONSE) return response
  const [, kind] = /^\* (?:\d+ )?(\w+) /.exec(payload.toString('latin1', 0, 32)) ?? []
  // ImapFlow has a fast parser only for the numbers of a SEARCH response.
  if (kind === 'SORT') return { ...response, payload: Buffer.concat([Buffer.from('* SEARCH'), payload.subarray(6)]) }
  if (kind === 'SEARCH' || kind === 'ESEARCH') return response
  const shortened = kind === 'FETCH' ? withoutStructure(response) : response
  return shortened.payload.length <= MAX_RESPONSE ? shortened : undefined
}

/** Removes the BODYSTRUCTURE. No normal message has that many parts, and it can still be parsed from its source. */
function withoutStructure(response: RawResponse): RawResponse {
  const { payload, literals } = response
  const name = payload.indexOf(`${STRUCTURE}(`)
  if (name < 0) return response
  const start = name + STRUCTURE.length
  const before = scanList(payload, 0, start).literals
  const { end, literals: literalsInside } = scanList(payload, start)
  return {
    ...response,
    payload: Buffer.concat([payload.subarray(0, start), Buffer.from('NIL'), payload.subarray(end)]),
    literals: literals.toSpliced(before, literalsInside),
  }
}

/** Scans to the end of the list that starts there, or to `end`, and counts the literals on the way. */
function scanList(payload: Buffer, start: number, end = payload.length): { end: number; literals: number } {
  let [depth, literals, isQuoted] = [0, 0, false]
  for (let at = start; at < end; at++) {
    const byte = payload[at]
    if (byte === QUOTE) isQuoted = !isQuoted
    else if (isQuoted) at += byte === BACKSLASH ? 1 : 0
    else if (byte === LITERAL) literals++
    else if (byte === OPEN) depth++
    else if (byte === CLOSE && --depth === 0) return { end: at + 1, literals }
  }
  return { end, literals }
}
