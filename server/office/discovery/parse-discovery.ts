import { SaxesParser } from 'saxes'
import type { OfficeHostSettings } from '../../office-settings.ts'
import { officeActionUrl } from './action-url.ts'
import { discoveryInvalid, OFFICE_DISCOVERY_BYTES } from './discovery-failures.ts'

const MAX_DEPTH = 16
const MAX_ELEMENTS = 20_000
/** Users reach the editor from outside its network, so the URLs for the internal network are ignored. */
const ZONES = ['external-https', 'external-http']
const EXTENSION = /^[a-z\d]{1,32}$/i
const CAPABILITY = /^[\w-]{1,64}$/

export type OfficeActionName = 'view' | 'edit'

/** How the editor opens one type of file. */
export interface OfficeAction {
  /** In lower case. */
  extension: string
  action: OfficeActionName
  /** As returned by the editor, with placeholders. */
  urlTemplate: string
  /** The WOPI capabilities that the editor requires, sorted. */
  requires: string[]
}

interface Element {
  name: string
  attributes: Record<string, string>
}

/** Parses the discovery document of the editor. Throws if any part of it is invalid. */
export function parseOfficeDiscovery(
  document: string,
  { editorOrigins }: Pick<OfficeHostSettings, 'editorOrigins'>,
): OfficeAction[] {
  if (Buffer.byteLength(document) > OFFICE_DISCOVERY_BYTES) throw discoveryInvalid()
  const actions = new Map<string, { action: OfficeAction; preferred: boolean }>()
  for (const attributes of readActions(document)) {
    const action = usableAction(attributes, editorOrigins)
    if (!action) continue
    const key = `${action.extension}:${action.action}`
    const preferred = attributes.default === 'true'
    const existing = actions.get(key)
    const isEqual = existing && JSON.stringify(existing.action) === JSON.stringify(action)
    if (existing && !isEqual && existing.preferred === preferred) throw discoveryInvalid()
    if (!existing || isEqual || preferred) actions.set(key, { action, preferred })
  }
  if (actions.size === 0) throw discoveryInvalid()
  return Array.from(actions.values(), ({ action }) => action)
}

function usableAction(attributes: Element['attributes'], editorOrigins: string[]): OfficeAction | undefined {
  const { name, ext = '', urlsrc = '', requires = '' } = attributes
  if ((name !== 'view' && name !== 'edit') || !EXTENSION.test(ext)) return undefined
  const { origin } = new URL(officeActionUrl(urlsrc))
  if (!editorOrigins.includes(origin))
    throw discoveryInvalid(`uses the address ${origin}, which is missing in editorOrigins`)
  const capabilities = requires.split(',').flatMap((each) => each.trim() || [])
  if (!capabilities.every((each) => CAPABILITY.test(each))) throw discoveryInvalid()
  if (name === 'edit') capabilities.push('locks', 'update')
  return {
    extension: ext.toLowerCase(),
    action: name,
    urlTemplate: urlsrc,
    requires: [...new Set(capabilities)].sort(),
  }
}

/** Returns the attributes of all `action` elements that are in the right place. */
function readActions(document: string): Element['attributes'][] {
  const actions: Element['attributes'][] = []
  const openElements: Element[] = []
  let count = 0
  const parser = new SaxesParser()
  const fail = () => {
    throw discoveryInvalid()
  }
  parser.on('error', fail)
  parser.on('doctype', fail)
  parser.on('opentag', ({ name, attributes }) => {
    openElements.push({ name, attributes })
    if (openElements.length > MAX_DEPTH || ++count > MAX_ELEMENTS || openElements[0]!.name !== 'wopi-discovery') fail()
    const [, zone, app] = openElements
    const isAction = openElements.length === 4 && name === 'action' && app!.name === 'app' && zone!.name === 'net-zone'
    if (isAction && ZONES.includes(zone!.attributes.name ?? '')) actions.push(attributes)
  })
  parser.on('closetag', () => void openElements.pop())
  parser.write(document).close()
  return actions
}
