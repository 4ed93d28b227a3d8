/*
 * Describes a MIME node as a JSON object with just the requested properties, calling itself for
 * nested parts. Undefined values are left out, while null stays in the result.
 */
import type { JsonObject } from '../../shared/lib/json.ts'
import { headerProperty } from './header-properties.ts'
import type { MimeNode } from './parse.ts'

export const DEFAULT_BODY_PROPERTIES = [
  'partId',
  'blobId',
  'size',
  'name',
  'type',
  'charset',
  'disposition',
  'cid',
  'language',
  'location',
]

/** Returns the EmailBodyPart for a node, with the requested properties. */
export function bodyPart(
  node: MimeNode,
  blobId: (partId: string) => string,
  properties: readonly string[] = DEFAULT_BODY_PROPERTIES,
  includesSubParts = true,
): JsonObject {
  const values = properties.map((property) => [property, read(property)] as const)
  return Object.fromEntries(values.filter(([, value]) => value !== undefined))

  function read(property: string): unknown {
    switch (property) {
      case 'blobId':
        return node.partId && blobId(node.partId)
      case 'subParts':
        // Applies only to the outermost node, since the recursive call uses the default of true.
        if (!includesSubParts) return undefined
        return node.subParts?.map((part) => bodyPart(part, blobId, properties)) ?? null
      case 'headers':
        return (node.headers ?? []).map(({ name, raw }) => ({ name, value: raw }))
      default:
        if (DEFAULT_BODY_PROPERTIES.includes(property)) return node[property as keyof MimeNode]
        // Nodes without stored headers can still answer for this one, rebuilt from the type and
        // parameters.
        if (!node.headers && property === 'header:Content-Type') return contentType(node)
        return headerProperty(node.headers ?? [], property)
    }
  }
}

function contentType({ type, params }: MimeNode): string {
  // Escapes quotes and backslashes, so the value `a"b` becomes `"a\"b"`.
  const list = [...params].map(([name, value]) => `${name}="${value.replace(/["\\]/g, '\\$&')}"`)
  return [type, ...list].join('; ')
}
