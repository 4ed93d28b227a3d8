/*
 * Checks how the `mailProviders` setting becomes a policy, how the domain lists then decide on a
 * host, and which inputs are refused with which message. The calls pass false for both
 * `development` and `ownComputer`, so settings that depend on either one throw here.
 */
import { expect, test } from 'vitest'
import { PRESETS } from './presets.ts'
import { domainPermitted, providerPolicy } from './provider-policy.ts'

test('lists each preset once, and "all" enables all of them', () => {
  expect(providerPolicy({ presets: ['gmail', 'gmail'] }, false, false).presets).toEqual(['gmail'])
  expect(providerPolicy({ presets: 'all' }, false, false).presets).toHaveLength(PRESETS.length)
})

test('a denied domain includes its subdomains and takes precedence over an allowed one', () => {
  const lists = { allowDomains: ['mail.com', 'bad.com'], denyDomains: ['bad.com'] }
  const policy = providerPolicy({ other: { enabled: true, ...lists } }, false, false)
  // `bad.com` is in both lists, so it shows that the denied ones are checked first. `notmail.com`
  // ends with the letters of `mail.com` but isn't a subdomain, so the nonempty allow list excludes
  // it.
  const names = ['imap.MAIL.com', 'x.bad.com', 'bad.com', 'notmail.com']
  expect(names.map((name) => domainPermitted(policy, name))).toEqual([true, false, false, false])
})

test.each([
  [{ preset: [] }, 'mailProviders accepts presets, other and a boolean requireSignIn'],
  [{ presets: ['hotmail'] }, 'mailProviders.presets must be "all" or a list of: gmail, icloud, '],
  [{ other: { enabled: 'yes' } }, 'personal: enabled must be true or false'],
  [{ other: { enable: true } }, 'unknown setting "enable"'],
  [{ other: { development: {} } }, 'mailProviders.other.development requires "development": true'],
  [{ other: { personal: {} } }, 'mailProviders.other.personal requires a publicUrl on this computer'],
  [{ other: { allowDomains: ['Mail.com'] } }, 'mailProviders.other.allowDomains must list lowercase domain names'],
])('a hosted server does not start with %j', (input, message) => {
  // A string given to `toThrow` only has to occur in the message, so a row may stop early, as
  // after `icloud, `.
  expect(() => providerPolicy(input, false, false)).toThrow(message)
})
