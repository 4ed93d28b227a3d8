import { foldLine } from '../../lib/content-line.ts'

/** A property of an iCalendar file (RFC 5545). The value is still escaped. */
export interface Property {
  name: string
  parameters: Record<string, string[]>
  value: string
}

export interface Component {
  name: string
  properties: Property[]
  components: Component[]
  /** Set if it has an invalid line, which may have contained times or only other data. */
  unread?: 'times' | 'other'
}

export interface ICalendar {
  /** The properties of the calendar itself, without VERSION and METHOD. */
  properties: Property[]
  method?: string
  /** Events, tasks and other components. */
  entries: Component[]
  timeZones: Component[]
}

const NAME = /^[A-Za-z0-9-]+/
const PARAMETER = /^;([A-Za-z0-9-]+)=/
const PARAMETER_VALUE = /^(?:"([^"]*)"|([^";:,]*))/
/**
 * Exchange omits the quotes around a URI as TZID (`hasUnquotedUri`). Only for TZID, since values can begin with
 * slashes.
 */
const UNQUOTED_URI = /^([^":]*;TZID=)(\w+:\/\/[^";:,]*)/i
const MAX_DEPTH = 30

/**
 * Parses a file. Several calendars in it become one, and text outside of them is ignored. Throws if components aren't
 * nested correctly.
 */
export function parseIcalendar(text: string): ICalendar {
  const root: Component = { name: '', properties: [], components: [] }
  const openComponents = [root]
  for (const line of unfoldLines(text)) {
    const property = parseLine(line)
    const current = openComponents.at(-1)!
    if (current === root && property?.name !== 'BEGIN' && property?.name !== 'END') continue
    if (!property) {
      if (current.unread !== 'times') current.unread = mayBeTimeLine(line, current) ? 'times' : 'other'
      continue
    }
    if (property.name === 'BEGIN') {
      const component = { name: property.value.trim().toUpperCase(), properties: [], components: [] }
      if (openComponents.length > MAX_DEPTH) throw new RangeError('Components are nested too deeply.')
      current.components.push(component)
      openComponents.push(component)
    } else if (property.name === 'END') {
      if (openComponents.length === 1 || current.name !== property.value.trim().toUpperCase())
        throw new RangeError(`Unexpected ${line}.`)
      openComponents.pop()
    } else current.properties.push(property)
  }
  const [calendar] = root.components
  if (openComponents.length > 1 || !calendar || root.components.some(({ name }) => name !== 'VCALENDAR'))
    throw new RangeError('Not a calendar.')

  const isZone = ({ name }: Component) => name === 'VTIMEZONE'
  const components = withUniqueTzids(root.components).flatMap((each) => each.components)
  // If calendars have different methods, one that refers to existing entries counts.
  const methods = root.components.flatMap((each) => valueIn(each, 'METHOD')?.trim() ?? [])
  const method = methods.find(isAboutExisting) ?? methods[0]
  return {
    properties: calendar.properties.filter(({ name }) => name !== 'METHOD' && name !== 'VERSION'),
    ...(method !== undefined && { method }),
    entries: components.filter((component) => !isZone(component)),
    timeZones: components.filter(isZone),
  }
}

/** Whether a method refers to existing entries, such as a reply to an invitation (RFC 5546). */
export function isAboutExisting(method = ''): boolean {
  return /^(add|reply|cancel|refresh|counter|declinecounter)$/i.test(method)
}

/** Renames TZIDs that several calendars define differently, such as "Customized Time Zone". */
function withUniqueTzids(calendars: Component[]): Component[] {
  const definitionsByTzid = new Map<string, string>()
  return calendars.map((calendar, index) => {
    const suffixes = new Map<string, string>()
    const components = calendar.components.filter((component) => {
      const tzid = component.name === 'VTIMEZONE' ? definedTzid(component) : undefined
      if (tzid === undefined) return true
      const definition = JSON.stringify(component)
      if (definitionsByTzid.get(tzid) === definition) return false
      if (definitionsByTzid.has(tzid)) suffixes.set(tzid, ` (${index + 1})`)
      else definitionsByTzid.set(tzid, definition)
      return true
    })
    return {
      ...calendar,
      components: suffixes.size > 0 ? components.map((each) => renameTzids(each, suffixes)) : components,
    }
  })
}

function renameTzids(component: Component, suffixes: Map<string, string>): Component {
  const properties = component.properties.map((each) => {
    if (each.name === 'TZID') return { ...each, value: each.value + (suffixes.get(unescaped(each.value)) ?? '') }
    const tzid = tzidIn(each)
    const suffix = suffixes.get(tzid ?? '')
    return suffix ? { ...each, parameters: { ...each.parameters, TZID: [tzid + suffix] } } : each
  })
  return { ...component, properties, components: component.components.map((each) => renameTzids(each, suffixes)) }
}

export function stringifyIcalendar({ properties, method, entries, timeZones }: ICalendar): string {
  const header = [property('VERSION', '2.0'), ...properties, ...(method ? [property('METHOD', method)] : [])]
  return componentText({ name: 'VCALENDAR', properties: header, components: [...timeZones, ...entries] })
}

export function property(name: string, value: string, parameters: Property['parameters'] = {}): Property {
  return { name, parameters, value }
}

export function valueIn({ properties }: Component, name: string): string | undefined {
  return properties.find((property) => property.name === name)?.value
}

/**
 * Whether a TZID such as tzone://Microsoft/Utc has no quotes. Mail servers take what follows its colon for the time.
 */
export const hasUnquotedUri = (text: string) => /;TZID=\w+:\/\//i.test(text)

/** The TZID that a definition (VTIMEZONE) is for. It is escaped there, but not in the parameters that refer to it. */
export function definedTzid(definition: Component): string | undefined {
  const tzid = valueIn(definition, 'TZID')
  return tzid === undefined ? undefined : unescaped(tzid).trim()
}

/** The TZID of a time. Some programs omit the quotes that are necessary for commas in it. */
export function tzidIn({ parameters }: Property): string | undefined {
  return parameters.TZID?.join().trim()
}

export function isEventOrTask({ name }: Component): boolean {
  return name === 'VEVENT' || name === 'VTODO'
}

/** Returns the text of an escaped value. */
export function unescaped(value: string): string {
  return value.replace(/\\([\s\S])/g, (_, character) => (/n/i.test(character) ? '\n' : character))
}

/** Returns the texts in a value that is a list. */
export function textList(value: string): string[] {
  return (value.match(/(?:\\[\s\S]|[^\\,])+/g) ?? []).map(unescaped)
}

function unfoldLines(text: string): string[] {
  return text
    .replace(/^[\uFEFF\s]+/, '')
    .replace(/\r?\n[ \t]/g, '')
    .split(/\r?\n/)
    .filter((line) => line.trim() !== '')
}

/** Returns undefined for an invalid line. */
function parseLine(line: string): Property | undefined {
  const [name] = NAME.exec(line) ?? []
  if (!name) return undefined
  const parameters: Property['parameters'] = {}
  let rest = line.slice(name.length).replace(UNQUOTED_URI, '$1"$2"')
  for (let start = PARAMETER.exec(rest); start; start = PARAMETER.exec(rest)) {
    const values: string[] = []
    rest = rest.slice(start[0].length - 1)
    do {
      const [match, quoted, unquoted = ''] = PARAMETER_VALUE.exec(rest.slice(1))!
      values.push(decodeParameter(quoted ?? unquoted))
      rest = rest.slice(1 + match.length)
    } while (rest.startsWith(','))
    parameters[start[1]!.toUpperCase()] = values
  }
  // Some programs write blanks after a time.
  return rest.startsWith(':') ? { name: name.toUpperCase(), parameters, value: rest.slice(1).trimEnd() } : undefined
}

const TIMES = ['DTSTART', 'DTEND', 'DUE', 'DURATION', 'RRULE', 'EXRULE', 'RDATE', 'EXDATE', 'RECURRENCE-ID']
/** Recognizes an invalid line as a property of its own, and not as a wrongly wrapped part of the previous line. */
const PROPERTY_START = /^(?:X-|[A-Z-]+;[A-Z-]+=|(?:SUMMARY|DESCRIPTION|LOCATION|GEO|URL|CATEGORIES|COMMENT)\s*$)/i

/** Whether a property says when or how often something happens. */
export const isTimeProperty = ({ name }: Pick<Property, 'name'>) => TIMES.includes(name)

/** Whether an invalid line may be such a property, or the rest of one. */
function mayBeTimeLine(line: string, { properties }: Component): boolean {
  const [name = ''] = NAME.exec(line) ?? []
  const previous = properties.at(-1)
  return (
    isTimeProperty({ name: name.toUpperCase() }) ||
    Boolean(previous && isTimeProperty(previous) && !PROPERTY_START.test(line))
  )
}

/** The encoding of special characters in parameters (RFC 6868). */
const CARET_SEQUENCES: Record<string, string> = { '^^': '^', '^n': '\n', "^'": '"' }

const decodeParameter = (text: string) => text.replace(/\^[\^n']/g, (pair) => CARET_SEQUENCES[pair]!)

function encodeParameter(text: string): string {
  const encoded = text
    .replaceAll('^', '^^')
    .replace(/\r\n|[\r\n]/g, '^n')
    .replaceAll('"', "^'")
  return /[;:,\s]/.test(encoded) ? `"${encoded}"` : encoded
}

export function componentText({ name, properties, components }: Component): string {
  const inner = [...properties.map(propertyText), ...components.map(componentText)]
  return `BEGIN:${name}\r\n${inner.join('')}END:${name}\r\n`
}

function propertyText({ name, parameters, value }: Property): string {
  if (/[\r\n]/.test(value)) throw new RangeError(`A line break in ${name}.`)
  const parameterTexts = Object.entries(parameters).map(
    ([key, values]) => `;${key}=${values.map(encodeParameter).join()}`,
  )
  return foldLine(`${name}${parameterTexts.join('')}:${value}`)
}
