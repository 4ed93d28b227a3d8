/*
 * Answers reads and changes of the one sender identity of an account. The profile stored in the
 * account, or a default profile while none is stored, is the state behind both methods: each
 * derives its state string from it, and an accepted change replaces it as a whole. Without an
 * address the account has no identity, so reads list none and updates fail. getResponse holds
 * nothing specific to identities, and the submissions use it as well.
 */
import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { invalidProperties, MethodError, SetError } from '../../jmap-host/errors.ts'
import type { Account } from '../account.ts'
import type { Call } from '../call.ts'
import { pickProperties } from '../folders/folder-methods.ts'
import { digest } from '../folders/folders.ts'
import { runEach } from '../provider-errors.ts'
import { type SenderProfile, senderProfile } from '../senders/sender-profiles.ts'

/** Each account has one identity: the address with which the user has signed in. */
export const IDENTITY_ID = 'primary'
/**
 * A patch with a key outside this list, such as email or mayDelete, is refused as a whole.
 */
const CHANGEABLE = ['name', 'textSignature', 'htmlSignature', 'replyTo', 'bcc']

export async function getIdentities({ ids, properties }: JsonObject, { account }: Call): Promise<JsonObject> {
  const profile = profileOf(account)
  return { state: stateOf(profile), ...getResponse(identities(account, profile), ids, properties) }
}

function identities({ address }: Account, { replyTo, bcc, ...profile }: SenderProfile): JsonObject[] {
  if (!address) return []
  // An empty list is reported as null, not as [].
  const orNull = (addresses: SenderProfile['bcc']) => (addresses.length > 0 ? addresses : null)
  return [{ id: IDENTITY_ID, ...profile, email: address, replyTo: orNull(replyTo), bcc: orNull(bcc), mayDelete: false }]
}

/** Returns the objects and properties that a "/get" request asks for. */
export function getResponse(objects: readonly JsonObject[], ids: unknown, properties: unknown): JsonObject {
  // Anything but an array, such as null or a missing value, asks for all objects, while an empty
  // array asks for none.
  const requestedIds = Array.isArray(ids) ? ids : objects.map(({ id }) => id)
  const matches = objects.filter(({ id }) => requestedIds.includes(id))
  return {
    list: matches.map((each) => pickProperties(each, properties)),
    notFound: requestedIds.filter((id) => !matches.some((each) => each.id === id)),
  }
}

export async function setIdentities(args: JsonObject, call: Call): Promise<JsonObject> {
  const { account } = call
  const oldState = stateOf(profileOf(account))
  if (typeof args.ifInState === 'string' && args.ifInState !== oldState)
    throw new MethodError('stateMismatch', 'The sender has changed.')
  const update = objectOf(args.update)
  const updated = await runEach(Object.keys(update), call, async (id) => {
    if (id !== IDENTITY_ID || !account.address) throw new SetError('notFound', 'This sender does not exist.')
    // The profile is read again here, so the patch builds on the current settings.
    account.profile = patchProfile(profileOf(account), update[id])
    return null
  })
  const create = Object.keys(objectOf(args.create))
  const destroy = Array.isArray(args.destroy) ? args.destroy.map(String) : []
  return {
    oldState,
    newState: stateOf(profileOf(account)),
    created: {},
    updated: Object.fromEntries(updated.done),
    destroyed: [],
    notCreated: Object.fromEntries(create.map((key) => [key, ONLY_ONE_SENDER])),
    notUpdated: Object.fromEntries(updated.failed),
    notDestroyed: Object.fromEntries(destroy.map((id) => [id, ONLY_ONE_SENDER])),
  }
}

const ONLY_ONE_SENDER = {
  type: 'forbidden',
  description: 'This provider has one sender: the address you signed in with.',
}

function patchProfile(profile: SenderProfile, patch: unknown): SenderProfile {
  const unknown = isObject(patch) ? Object.keys(patch).filter((name) => !CHANGEABLE.includes(name)) : []
  // The patch is merged over the whole profile before the check, so settings it leaves out keep
  // their values.
  const changed = isObject(patch) && unknown.length === 0 ? senderProfile({ ...profile, ...patch }) : undefined
  if (!changed) throw invalidProperties('These sender settings are invalid.', ...unknown)
  return changed
}

function profileOf({ profile }: Account): SenderProfile {
  // This relies on an empty object being accepted by senderProfile.
  return profile ?? senderProfile({})!
}

function stateOf(profile: SenderProfile): string {
  return `identity-${digest(profile)}`
}
