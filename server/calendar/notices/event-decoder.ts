import { Failure } from '../../lib/failure.ts'

const LONGEST = 32_768
const MOST_EVENTS = 1000

interface StreamEvent {
  event: string
  data: string
}

/** Reads server-sent events piece by piece, in bounds whatever comes. */
export class EventDecoder {
  #line = ''
  #event = ''
  #data: string[] = []
  #size = 0
  /** A line end may come in two pieces. */
  #isAfterReturn = false

  /** Takes the next piece of text, and gives the events that are complete now. */
  push(text: string): StreamEvent[] {
    if (text === '') return []
    const rest = this.#isAfterReturn && text.startsWith('\n') ? text.slice(1) : text
    this.#isAfterReturn = text.endsWith('\r')
    const [first = '', ...others] = rest.split(/\r\n|\r|\n/)
    const lines = [this.#line + first, ...others]
    if (lines.some((line) => line.length > LONGEST))
      throw tooMuch('The calendar notification stream exceeded its line limit.')
    this.#line = lines.pop() ?? ''
    const events: StreamEvent[] = []
    for (const line of lines) {
      if (line !== '') this.#field(line)
      else if (this.#data.length > 0) events.push({ event: this.#event || 'message', data: this.#data.join('\n') })
      if (line === '') this.#clear()
      if (events.length > MOST_EVENTS) throw tooMuch('Too many calendar stream events in one chunk.')
    }
    return events
  }

  #field(line: string): void {
    const colon = line.indexOf(':')
    const name = colon < 0 ? line : line.slice(0, colon)
    const value = colon < 0 ? '' : line.slice(colon + 1).replace(/^ /, '')
    if (name === 'event') this.#event = value
    if (name !== 'data') return
    this.#data.push(value)
    this.#size += value.length + 1
    if (this.#size > LONGEST) throw tooMuch('The calendar notification stream exceeded its event limit.')
  }

  #clear(): void {
    this.#event = ''
    this.#data = []
    this.#size = 0
  }
}

const tooMuch = (message: string) => new Failure(502, 'CALENDAR_STREAM_INVALID', message)
