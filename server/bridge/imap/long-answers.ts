/** An answer as it came: its lines, and apart from them the literals that they announce. */
export interface Answer {
  payload: Buffer
  literals: Buffer[]
}

/** Bytes of lines that the library takes apart soon enough for everybody else. */
const LONG = 262_144
/** No honest server says more at once, but for the numbers of messages. */
const LONGEST = 1_048_576
const STRUCTURE = 'BODYSTRUCTURE '
const [QUOTE, BACKSLASH, OPEN, CLOSE, LITERAL] = Buffer.from('"\\(){')

/** An answer that is read soon, whoever wrote the letter that it tells of; nothing if there is none. */
export function soonRead(answer: Answer): Answer | undefined {
  const { payload } = answer
  if (payload.length <= LONG) return answer
  const [, kind] = /^\* (?:\d+ )?(\w+) /.exec(payload.toString('latin1', 0, 32)) ?? []
  // Only for those that were found, the library has a quick way.
  if (kind === 'SORT') return { ...answer, payload: Buffer.concat([Buffer.from('* SEARCH'), payload.subarray(6)]) }
  if (kind === 'SEARCH' || kind === 'ESEARCH') return answer
  const rest = kind === 'FETCH' ? withoutStructure(answer) : answer
  return rest.payload.length <= LONGEST ? rest : undefined
}

/** Nobody means to write so many parts. What the letter says can still be read from itself. */
function withoutStructure(answer: Answer): Answer {
  const { payload, literals } = answer
  const name = payload.indexOf(`${STRUCTURE}(`)
  if (name < 0) return answer
  const start = name + STRUCTURE.length
  const before = readOn(payload, 0, start).literals
  const { end, literals: within } = readOn(payload, start)
  return {
    ...answer,
    payload: Buffer.concat([payload.subarray(0, start), Buffer.from('NIL'), payload.subarray(end)]),
    literals: literals.toSpliced(before, within),
  }
}

/** Reads to the end of the list that begins there, or to `most`, and counts the literals on the way. */
function readOn(payload: Buffer, start: number, most = payload.length): { end: number; literals: number } {
  let [depth, literals, isQuoted] = [0, 0, false]
  for (let at = start; at < most; at++) {
    const byte = payload[at]
    if (byte === QUOTE) isQuoted = !isQuoted
    else if (isQuoted) at += byte === BACKSLASH ? 1 : 0
    else if (byte === LITERAL) literals++
    else if (byte === OPEN) depth++
    else if (byte === CLOSE && --depth === 0) return { end: at + 1, literals }
  }
  return { end: most, literals }
}
