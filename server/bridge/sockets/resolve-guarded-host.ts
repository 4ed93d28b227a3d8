import type { MailEndpoint } from '../../config-types.ts'
import { type HostLookup, publicLookup, systemLookup } from '../../http/host-lookup.ts'
import { resolveAllowedAddresses } from '../../http/internet-transport.ts'
import { addressClass } from '../../http/public-address.ts'
import { isPublicHostName } from '../providers/host-names.ts'

const LOOKUP_TIMEOUT_MS = 5000

type Guard = NonNullable<MailEndpoint['guard']>

/**
 * Returns the address at which a host that a user has specified may be reached. It is resolved again for each
 * connection, which then uses exactly this address. So changing the DNS record between check and connection is useless.
 */
export async function resolveGuardedHost(host: string, guard: Guard, lookup = defaultLookup(guard)): Promise<string> {
  const signal = AbortSignal.timeout(LOOKUP_TIMEOUT_MS)
  const addresses = isAllowedName(host, guard)
    ? await resolveAllowedAddresses(host, (address) => isAllowedAddress(address, guard), lookup, signal)
    : undefined
  const selected = addresses?.find(({ family }) => family === 4) ?? addresses?.[0]
  if (!selected) throw new Error('The host is not allowed.')
  return selected.address
}

/** Public name servers don't know the hosts of a private network. */
function defaultLookup(guard: Guard): HostLookup {
  return 'classes' in guard || guard.allowPrivate ? systemLookup : publicLookup
}

function isAllowedName(host: string, guard: Guard): boolean {
  return 'classes' in guard || guard.allowPrivate || isPublicHostName(host)
}

function isAllowedAddress(address: string, guard: Guard): boolean {
  const kind = addressClass(address)
  if ('classes' in guard) return guard.classes.includes(kind)
  return guard.allowPrivate ? kind !== 'invalid' : kind === 'public'
}
