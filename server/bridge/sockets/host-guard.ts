import type { MailEndpoint } from '../../config-types.ts'
import { type NameLookup, publicLookup, systemLookup } from '../../http/name-lookup.ts'
import { allowedAddresses } from '../../http/outside-transport.ts'
import { addressClass } from '../../http/public-address.ts'
import { isPublicHostName } from '../providers/host-names.ts'

const LOOKUP_TIMEOUT = 5000

type Guard = NonNullable<MailEndpoint['guard']>

/**
 * The one address at which a host that a user named may be reached. It is looked up anew for each connection, which
 * then goes to this very address: a name that leads elsewhere a moment later gains nothing.
 */
export async function guardedAddress(host: string, guard: Guard, lookup = usualLookup(guard)): Promise<string> {
  const signal = AbortSignal.timeout(LOOKUP_TIMEOUT)
  const addresses = isNamedRightly(host, guard)
    ? await allowedAddresses(host, (address) => isAllowed(address, guard), lookup, signal)
    : undefined
  const chosen = addresses?.find(({ family }) => family === 4) ?? addresses?.[0]
  if (!chosen) throw new Error('The host is not allowed.')
  return chosen.address
}

/** Name servers do not know the names of a private network. */
function usualLookup(guard: Guard): NameLookup {
  return 'classes' in guard || guard.allowPrivate ? systemLookup : publicLookup
}

function isNamedRightly(host: string, guard: Guard): boolean {
  return 'classes' in guard || guard.allowPrivate || isPublicHostName(host)
}

function isAllowed(address: string, guard: Guard): boolean {
  const kind = addressClass(address)
  if ('classes' in guard) return guard.classes.includes(kind)
  return guard.allowPrivate ? kind !== 'invalid' : kind === 'public'
}
