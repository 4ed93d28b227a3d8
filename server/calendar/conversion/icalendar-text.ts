import { folded } from '../../lib/content-line.ts'

/** One property of an iCalendar file (RFC 5545); `value` as it stands there. */
export interface Property {
  name: string
  parameters: Record<string, string[]>
  value: string
}

export interface Component {
  name: string
  properties: Property[]
  components: Component[]
  /** What one of its lines may have said that could not be read. */
  unread?: 'times' | 'other'
}

export interface ICalendar {
  /** What the file says of itself, without VERSION and METHOD. */
  properties: Property[]
  method?: string
  /** Events and tasks, and whatever else a file may hold. */
  entries: Component[]
  timeZones: Component[]
}

const NAME = /^[A-Za-z0-9-]+/
const PARAMETER = /^;([A-Za-z0-9-]+)=/
const PARAMETER_VALUE = /^(?:"([^"]*)"|([^";:,]*))/
/** Exchange forgets the quotes around the address of a zone (`hasBareAddress`). Any other value may begin with slashes. */
const BARE_ADDRESS = /^([^":]*;TZID=)(\w+:\/\/[^";:,]*)/i
const DEEPEST = 30

/**
 * Reads a file; several calendars in it become one, and what stands between or behind them says nothing. Throws where the
 * nesting makes no sense.
 */
export function parseIcalendar(text: string): ICalendar {
  const root: Component = { name: '', properties: [], components: [] }
  const open = [root]
  for (const line of unfolded(text)) {
    const property = parsedLine(line)
    const current = open.at(-1)!
    if (current === root && property?.name !== 'BEGIN' && property?.name !== 'END') continue
    if (!property) {
      if (current.unread !== 'times') current.unread = mayTellTimes(line, current) ? 'times' : 'other'
      continue
    }
    if (property.name === 'BEGIN') {
      const component = { name: property.value.trim().toUpperCase(), properties: [], components: [] }
      if (open.length > DEEPEST) throw new RangeError('Components too deep within each other.')
      current.components.push(component)
      open.push(component)
    } else if (property.name === 'END') {
      if (open.length === 1 || current.name !== property.value.trim().toUpperCase())
        throw new RangeError(`Nothing to end with ${line}.`)
      open.pop()
    } else current.properties.push(property)
  }
  const [calendar] = root.components
  if (open.length > 1 || !calendar || root.components.some(({ name }) => name !== 'VCALENDAR'))
    throw new RangeError('Not a calendar.')

  const isZone = ({ name }: Component) => name === 'VTIMEZONE'
  const components = withOwnZones(root.components).flatMap((each) => each.components)
  // Answers and cancellations among them matter more than what is new.
  const methods = root.components.flatMap((each) => valueIn(each, 'METHOD')?.trim() ?? [])
  const method = methods.find(isAboutKnown) ?? methods[0]
  return {
    properties: calendar.properties.filter(({ name }) => name !== 'METHOD' && name !== 'VERSION'),
    ...(method !== undefined && { method }),
    entries: components.filter((component) => !isZone(component)),
    timeZones: components.filter(isZone),
  }
}

/** Whether a file is about entries that are there already, such as an answer to an invitation (RFC 5546). */
export function isAboutKnown(method = ''): boolean {
  return /^(add|reply|cancel|refresh|counter|declinecounter)$/i.test(method)
}

/** Calendars that mean different zones by one name, such as "Customized Time Zone", get different names for them. */
function withOwnZones(calendars: Component[]): Component[] {
  const known = new Map<string, string>()
  return calendars.map((calendar, index) => {
    const endings = new Map<string, string>()
    const components = calendar.components.filter((component) => {
      const name = component.name === 'VTIMEZONE' ? definedZone(component) : undefined
      if (name === undefined) return true
      const definition = JSON.stringify(component)
      if (known.get(name) === definition) return false
      if (known.has(name)) endings.set(name, ` (${index + 1})`)
      else known.set(name, definition)
      return true
    })
    return {
      ...calendar,
      components: endings.size > 0 ? components.map((each) => renamedZones(each, endings)) : components,
    }
  })
}

function renamedZones(component: Component, endings: Map<string, string>): Component {
  const properties = component.properties.map((each) => {
    if (each.name === 'TZID') return { ...each, value: each.value + (endings.get(unescaped(each.value)) ?? '') }
    const name = zoneNameOf(each)
    const ending = endings.get(name ?? '')
    return ending ? { ...each, parameters: { ...each.parameters, TZID: [name + ending] } } : each
  })
  return { ...component, properties, components: component.components.map((each) => renamedZones(each, endings)) }
}

export function stringifyIcalendar({ properties, method, entries, timeZones }: ICalendar): string {
  const about = [property('VERSION', '2.0'), ...properties, ...(method ? [property('METHOD', method)] : [])]
  return componentText({ name: 'VCALENDAR', properties: about, components: [...timeZones, ...entries] })
}

export function property(name: string, value: string, parameters: Property['parameters'] = {}): Property {
  return { name, parameters, value }
}

export function valueIn({ properties }: Component, name: string): string | undefined {
  return properties.find((property) => property.name === name)?.value
}

/** Whether a time is told in a zone such as tzone://Microsoft/Utc, without quotes. Mail servers look for it behind the colon. */
export const hasBareAddress = (text: string) => /;TZID=\w+:\/\//i.test(text)

/** The name of the zone that a definition is about. It is a text there, and a parameter where it is used. */
export function definedZone(definition: Component): string | undefined {
  const name = valueIn(definition, 'TZID')
  return name === undefined ? undefined : unescaped(name).trim()
}

/** The name of the zone that a time is told in; some programs forget the quotes around its commas. */
export function zoneNameOf({ parameters }: Property): string | undefined {
  return parameters.TZID?.join().trim()
}

export function isEventOrTask({ name }: Component): boolean {
  return name === 'VEVENT' || name === 'VTODO'
}

/** The text that a value stands for. */
export function unescaped(value: string): string {
  return value.replace(/\\([\s\S])/g, (_, character) => (/n/i.test(character) ? '\n' : character))
}

/** The texts of a value that is a list of them. */
export function textList(value: string): string[] {
  return (value.match(/(?:\\[\s\S]|[^\\,])+/g) ?? []).map(unescaped)
}

function unfolded(text: string): string[] {
  return text
    .replace(/^[\uFEFF\s]+/, '')
    .replace(/\r?\n[ \t]/g, '')
    .split(/\r?\n/)
    .filter((line) => line.trim() !== '')
}

/** Nothing for a line that is none. */
function parsedLine(line: string): Property | undefined {
  const [name] = NAME.exec(line) ?? []
  if (!name) return undefined
  const parameters: Property['parameters'] = {}
  let rest = line.slice(name.length).replace(BARE_ADDRESS, '$1"$2"')
  for (let start = PARAMETER.exec(rest); start; start = PARAMETER.exec(rest)) {
    const values: string[] = []
    rest = rest.slice(start[0].length - 1)
    do {
      const [whole, quoted, plain = ''] = PARAMETER_VALUE.exec(rest.slice(1))!
      values.push(parameterText(quoted ?? plain))
      rest = rest.slice(1 + whole.length)
    } while (rest.startsWith(','))
    parameters[start[1]!.toUpperCase()] = values
  }
  // A blank behind a time is no part of it.
  return rest.startsWith(':') ? { name: name.toUpperCase(), parameters, value: rest.slice(1).trimEnd() } : undefined
}

const TIMES = ['DTSTART', 'DTEND', 'DUE', 'DURATION', 'RRULE', 'EXRULE', 'RDATE', 'EXDATE', 'RECURRENCE-ID']
/** Text that was torn off a line before does not begin so, nor is it the name of something that was left empty. */
const OWN_BEGINNING = /^(?:X-|[A-Z-]+;[A-Z-]+=|(?:SUMMARY|DESCRIPTION|LOCATION|GEO|URL|CATEGORIES|COMMENT)\s*$)/i

/** Whether a property tells when something happens, or how often. */
export const tellsTimes = ({ name }: Pick<Property, 'name'>) => TIMES.includes(name)

/** Whether a line that cannot be read does, or the rest of one before. */
function mayTellTimes(line: string, { properties }: Component): boolean {
  const [name = ''] = NAME.exec(line) ?? []
  const before = properties.at(-1)
  return tellsTimes({ name: name.toUpperCase() }) || Boolean(before && tellsTimes(before) && !OWN_BEGINNING.test(line))
}

/** How parameters write what would end them (RFC 6868). */
const CARETS: Record<string, string> = { '^^': '^', '^n': '\n', "^'": '"' }

const parameterText = (written: string) => written.replace(/\^[\^n']/g, (pair) => CARETS[pair]!)

function parameterValue(text: string): string {
  const written = text
    .replaceAll('^', '^^')
    .replace(/\r\n|[\r\n]/g, '^n')
    .replaceAll('"', "^'")
  return /[;:,\s]/.test(written) ? `"${written}"` : written
}

export function componentText({ name, properties, components }: Component): string {
  const inner = [...properties.map(propertyText), ...components.map(componentText)]
  return `BEGIN:${name}\r\n${inner.join('')}END:${name}\r\n`
}

function propertyText({ name, parameters, value }: Property): string {
  if (/[\r\n]/.test(value)) throw new RangeError(`A line break in ${name}.`)
  const told = Object.entries(parameters).map(([key, values]) => `;${key}=${values.map(parameterValue).join()}`)
  return folded(`${name}${told.join('')}:${value}`)
}
