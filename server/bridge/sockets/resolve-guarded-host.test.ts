/*
 * Runs resolveGuardedHost against a fake lookup, so no name server is asked. Each row gives a
 * host, a guard, the addresses found and the one expected, where undefined means refusal.
 */
import { isIP } from 'node:net'
import { expect, test } from 'vitest'
import { resolveGuardedHost } from './resolve-guarded-host.ts'

const open = { allowPrivate: false }
const home = { classes: ['public', 'private'] } as const
const own = { classes: ['loopback'] } as const

test.each([
  ['a public host', 'mail.tavro.org', open, ['2a00::1', '9.9.9.9'], '9.9.9.9'],
  ['a host without IPv4', 'mail.tavro.org', open, ['2a00::1'], '2a00::1'],
  ['a host that is also in a private network', 'mail.tavro.org', open, ['9.9.9.9', '10.0.0.1'], undefined],
  ['a local name', 'mail.corp', open, ['9.9.9.9'], undefined],
  ['an address instead of a name', '9.9.9.9', open, [], undefined],
  ['a host without addresses', 'mail.tavro.org', open, [], undefined],
  ['a host with 33 addresses', 'mail.tavro.org', open, Array(33).fill('9.9.9.9'), undefined],
  ['a host in the private network', 'mail.lan', { classes: [...home.classes] }, ['10.0.0.1'], '10.0.0.1'],
  [
    'this computer instead of the private network',
    'mail.lan',
    { classes: [...home.classes] },
    ['127.0.0.1'],
    undefined,
  ],
  ['this computer', '127.0.0.1', { classes: [...own.classes] }, [], '127.0.0.1'],
  ['another host instead of this computer', 'localhost', { classes: [...own.classes] }, ['9.9.9.9'], undefined],
  ['anything in development', 'mail', { allowPrivate: true }, ['10.0.0.1'], '10.0.0.1'],
])('%s', async (_, host, guard, addresses, address) => {
  // The family comes from the address itself: isIP returns 4 or 6, which the preference for IPv4
  // relies on.
  const lookup = async () => addresses.map((each: string) => ({ address: each, family: isIP(each) }))
  const answer = resolveGuardedHost(host, guard, lookup)
  if (address) expect(await answer).toBe(address)
  else await expect(answer).rejects.toThrow('The host is not allowed.')
})
