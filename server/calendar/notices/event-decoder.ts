import { Failure } from '../../lib/failure.ts'

const MAX_LENGTH = 32_768
const MAX_EVENTS = 1000

interface StreamEvent {
  event: string
  data: string
}

/** Decodes server-sent events from chunks of text, within limits. */
export class EventDecoder {
  #line = ''
  #event = ''
  #data: string[] = []
  #size = 0
  /** Whether the last chunk ended with a carriage return. A line feed after it belongs to the same line break. */
  #isAfterReturn = false

  /** Adds a chunk of text, and returns the events that are complete now. */
  push(text: string): StreamEvent[] {
    if (text === '') return []
    const rest = this.#isAfterReturn && text.startsWith('\n') ? text.slice(1) : text
    this.#isAfterReturn = text.endsWith('\r')
    const [first = '', ...others] = rest.split(/\r\n|\r|\n/)
    const lines = [this.#line + first, ...others]
    if (lines.some((line) => line.length > MAX_LENGTH))
      throw limitExceeded('The calendar notification stream exceeded its line limit.')
    this.#line = lines.pop() ?? ''
    const events: StreamEvent[] = []
    for (const line of lines) {
      if (line !== '') this.#readField(line)
      else if (this.#data.length > 0) events.push({ event: this.#event || 'message', data: this.#data.join('\n') })
      if (line === '') this.#reset()
      if (events.length > MAX_EVENTS) throw limitExceeded('Too many calendar stream events in one chunk.')
    }
    return events
  }

  #readField(line: string): void {
    const colon = line.indexOf(':')
    const name = colon < 0 ? line : line.slice(0, colon)
    const value = colon < 0 ? '' : line.slice(colon + 1).replace(/^ /, '')
    if (name === 'event') this.#event = value
    if (name !== 'data') return
    this.#data.push(value)
    this.#size += value.length + 1
    if (this.#size > MAX_LENGTH) throw limitExceeded('The calendar notification stream exceeded its event limit.')
  }

  #reset(): void {
    this.#event = ''
    this.#data = []
    this.#size = 0
  }
}

const limitExceeded = (message: string) => new Failure(502, 'CALENDAR_STREAM_INVALID', message)
