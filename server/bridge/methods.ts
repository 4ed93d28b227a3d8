import { MAIL, QUOTA, SUBMISSION } from '../jmap/capabilities.ts'
import type { Method } from './call.ts'
import { folderMethods } from './folders/folder-methods.ts'
import { getQuota } from './reading/quota.ts'
import { readingMethods } from './reading/reading-methods.ts'
import { sendingMethods } from './sending/sending-methods.ts'
import { writingMethods } from './writing/email-set.ts'

/** All JMAP methods of the bridge, with the capability that a request has to list in `using`. */
const groups: [capability: string, methods: Record<string, Method>][] = [
  [MAIL, folderMethods],
  [MAIL, readingMethods],
  [MAIL, writingMethods],
  [SUBMISSION, sendingMethods],
  [QUOTA, { 'Quota/get': getQuota }],
]

export function methodsFor(using: unknown[]): ReadonlyMap<string, Method> {
  return new Map(groups.flatMap(([capability, methods]) => (using.includes(capability) ? Object.entries(methods) : [])))
}
