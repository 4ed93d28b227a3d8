import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { invalidProperties, MethodError, SetError } from '../../jmap-host/errors.ts'
import type { Account } from '../account.ts'
import type { Call } from '../call.ts'
import { withProperties } from '../folders/folder-methods.ts'
import { digest } from '../folders/folders.ts'
import { type SenderProfile, senderProfile } from '../senders/sender-profiles.ts'
import { outcomes } from '../set-outcomes.ts'

/** A mailbox has one sender: the address that it is signed in with. */
export const IDENTITY = 'primary'
const CHANGEABLE = ['name', 'textSignature', 'htmlSignature', 'replyTo', 'bcc']

export async function getIdentities({ ids, properties }: JsonObject, { account }: Call): Promise<JsonObject> {
  const profile = profileOf(account)
  return { state: stateOf(profile), ...chosen(identities(account, profile), ids, properties) }
}

function identities({ address }: Account, { replyTo, bcc, ...profile }: SenderProfile): JsonObject[] {
  if (!address) return []
  const list = (addresses: SenderProfile['bcc']) => (addresses.length > 0 ? addresses : null)
  return [{ id: IDENTITY, ...profile, email: address, replyTo: list(replyTo), bcc: list(bcc), mayDelete: false }]
}

/** Those of a few objects that a "/get" asks for. */
export function chosen(objects: readonly JsonObject[], ids: unknown, properties: unknown): JsonObject {
  const wanted = Array.isArray(ids) ? ids : objects.map(({ id }) => id)
  const found = objects.filter(({ id }) => wanted.includes(id))
  return {
    list: found.map((each) => withProperties(each, properties)),
    notFound: wanted.filter((id) => !found.some((each) => each.id === id)),
  }
}

export async function setIdentities(args: JsonObject, call: Call): Promise<JsonObject> {
  const { account } = call
  const oldState = stateOf(profileOf(account))
  if (typeof args.ifInState === 'string' && args.ifInState !== oldState)
    throw new MethodError('stateMismatch', 'The sender has changed.')
  const update = object(args.update) ? args.update : {}
  const updated = await outcomes(Object.keys(update), call, async (id) => {
    if (id !== IDENTITY || !account.address) throw new SetError('notFound', 'There is no such sender.')
    account.profile = changedProfile(profileOf(account), update[id])
    return null
  })
  const create = Object.keys(object(args.create) ? args.create : {})
  const destroy = Array.isArray(args.destroy) ? args.destroy.map(String) : []
  return {
    oldState,
    newState: stateOf(profileOf(account)),
    created: {},
    updated: Object.fromEntries(updated.done),
    destroyed: [],
    notCreated: Object.fromEntries(create.map((key) => [key, ONE_SENDER])),
    notUpdated: Object.fromEntries(updated.failed),
    notDestroyed: Object.fromEntries(destroy.map((id) => [id, ONE_SENDER])),
  }
}

const ONE_SENDER = {
  type: 'forbidden',
  description: 'This provider has one sender: the address you signed in with.',
}

function changedProfile(profile: SenderProfile, patch: unknown): SenderProfile {
  const unknown = object(patch) ? Object.keys(patch).filter((name) => !CHANGEABLE.includes(name)) : []
  const wanted = object(patch) && unknown.length === 0 ? senderProfile({ ...profile, ...patch }) : undefined
  if (!wanted) throw invalidProperties('The sender cannot be kept like this.', ...unknown)
  return wanted
}

function profileOf({ profile }: Account): SenderProfile {
  return profile ?? senderProfile({})!
}

function stateOf(profile: SenderProfile): string {
  return `identity-${digest(profile)}`
}
