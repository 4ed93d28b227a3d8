import { SaxesParser } from 'saxes'
import type { OfficeHostSettings } from '../../office-settings.ts'
import { officeActionUrl } from './action-url.ts'
import { discoveryInvalid, OFFICE_DISCOVERY_BYTES } from './discovery-failures.ts'

const DEEPEST = 16
const MOST_ELEMENTS = 20_000
/** The editor is reached from outside; what it offers inside its own network is not for people's browsers. */
const ZONES = ['external-https', 'external-http']
const EXTENSION = /^[a-z\d]{1,32}$/i
const CAPABILITY = /^[\w-]{1,64}$/

export type OfficeActionName = 'view' | 'edit'

/** What the editor can do with one kind of file. */
export interface OfficeAction {
  /** In lower case. */
  extension: string
  action: OfficeActionName
  /** As the editor gives it, with placeholders. */
  urlTemplate: string
  /** What it wants of whoever keeps the files, sorted. */
  requires: string[]
}

interface Element {
  name: string
  attributes: Record<string, string>
}

/** Reads what the editor tells of itself. Anything that is not as it should be refuses the whole. */
export function parseOfficeDiscovery(
  document: string,
  { editorOrigins }: Pick<OfficeHostSettings, 'editorOrigins'>,
): OfficeAction[] {
  if (Buffer.byteLength(document) > OFFICE_DISCOVERY_BYTES) throw discoveryInvalid()
  const found = new Map<string, { action: OfficeAction; preferred: boolean }>()
  for (const attributes of actionsIn(document)) {
    const action = usableAction(attributes, editorOrigins)
    if (!action) continue
    const key = `${action.extension}:${action.action}`
    const preferred = attributes.default === 'true'
    const known = found.get(key)
    const isSame = known && JSON.stringify(known.action) === JSON.stringify(action)
    if (known && !isSame && known.preferred === preferred) throw discoveryInvalid()
    if (!known || isSame || preferred) found.set(key, { action, preferred })
  }
  if (found.size === 0) throw discoveryInvalid()
  return Array.from(found.values(), ({ action }) => action)
}

function usableAction(attributes: Element['attributes'], editorOrigins: string[]): OfficeAction | undefined {
  const { name, ext = '', urlsrc = '', requires = '' } = attributes
  if ((name !== 'view' && name !== 'edit') || !EXTENSION.test(ext)) return undefined
  const { origin } = new URL(officeActionUrl(urlsrc))
  if (!editorOrigins.includes(origin))
    throw discoveryInvalid(`has its pages at ${origin}, which is missing in editorOrigins`)
  const wanted = requires.split(',').flatMap((each) => each.trim() || [])
  if (!wanted.every((each) => CAPABILITY.test(each))) throw discoveryInvalid()
  if (name === 'edit') wanted.push('locks', 'update')
  return { extension: ext.toLowerCase(), action: name, urlTemplate: urlsrc, requires: [...new Set(wanted)].sort() }
}

/** The attributes of each action that stands where actions stand. */
function actionsIn(document: string): Element['attributes'][] {
  const found: Element['attributes'][] = []
  const open: Element[] = []
  let count = 0
  const parser = new SaxesParser()
  const refuse = () => {
    throw discoveryInvalid()
  }
  parser.on('error', refuse)
  parser.on('doctype', refuse)
  parser.on('opentag', ({ name, attributes }) => {
    open.push({ name, attributes })
    if (open.length > DEEPEST || ++count > MOST_ELEMENTS || open[0]!.name !== 'wopi-discovery') refuse()
    const [, zone, app] = open
    const isAction = open.length === 4 && name === 'action' && app!.name === 'app' && zone!.name === 'net-zone'
    if (isAction && ZONES.includes(zone!.attributes.name ?? '')) found.push(attributes)
  })
  parser.on('closetag', () => void open.pop())
  parser.write(document).close()
  return found
}
