import type { JsonObject } from '../../../shared/lib/json.ts'
import { originGroup, withOriginGroup } from '../cards/entry-groups.ts'
import { canonicalJson } from '../cards/fingerprint.ts'
import { isPreservedRow, rowContent } from '../transfer/preserved-rows.ts'

/** What the vCard of a contact holds beside JSContact. */
interface VcardExtras {
  rows: unknown[]
  /** How it wrote its entries. */
  entries: WrittenEntry[]
}

interface WrittenEntry {
  /** Names the entry in the combined card, as the paths of its origins do. */
  name: string
  origins: [path: string, origin: unknown][]
}

/**
 * The same for the one that several contacts become, the kept one first. Lines that a phone has joined by a group, such as
 * a date and its label, stay together: where a group of another contact has the same name it gets a new one.
 */
export function combinedVcard(vCards: VcardExtras[]): JsonObject {
  const properties = new Map<string, unknown>()
  const written = new Map<string, WrittenEntry['origins']>()
  const taken = new Set<string>()
  for (const { rows, entries } of vCards) {
    const groupsOf = ({ origins }: WrittenEntry) => origins.map(([, origin]) => originGroup(origin))
    const groups = new Set([...rows.map(rowGroup), ...entries.flatMap(groupsOf)])
    groups.delete('')
    const names = new Map([...groups].sort().map((group) => [group, freeName(group, taken)]))
    for (const row of rows) {
      const group = rowGroup(row)
      const isJoined = group !== ''
      const lines = isJoined ? rows.filter((other) => rowGroup(other) === group).map(contentOf) : []
      const beside = isJoined ? entries.filter((entry) => groupsOf(entry).includes(group)).map(({ name }) => name) : []
      // The mail server gives the rows in another order each time.
      const key = canonicalJson([contentOf(row), lines.sort(), beside.sort()])
      if (!properties.has(key)) properties.set(key, inGroup(row, names.get(group)))
    }
    for (const { name, origins } of entries)
      if (!written.has(name))
        written.set(
          name,
          origins.map(([path, origin]) => [path, withOriginGroup(origin, names.get(originGroup(origin)))]),
        )
  }
  return {
    ...(written.size > 0 && { convertedProperties: Object.fromEntries([...written.values()].flat()) }),
    ...(properties.size > 0 && { properties: [...properties.values()] }),
  }
}

function freeName(group: string, taken: Set<string>): string {
  let name = group
  for (let number = 1; taken.has(name.toLowerCase()); number++) name = `joined${number}`
  taken.add(name.toLowerCase())
  return name
}

const contentOf = (row: unknown) => canonicalJson(Array.isArray(row) ? rowContent(row) : row)
const rowGroup = (row: unknown) => (isPreservedRow(row) ? String(row[1].group ?? '') : '')

function inGroup(row: unknown, group: string | undefined): unknown {
  if (group === undefined || !isPreservedRow(row)) return row
  const [name, parameters, ...rest] = row
  return [name, { ...parameters, group }, ...rest]
}
