/*
 * Checks which kind of failure `classify` derives from the errors of IMAP work. Each row gives a
 * title, an error shaped like those of ImapFlow, and the expected kind. The rows cover response
 * codes, texts that decide where a code is absent or ambiguous, and a lost connection.
 */
import { expect, test } from 'vitest'
import { classify } from './classify.ts'

/**
 * Without a code the property is absent, so that the text or the other fields decide.
 */
const refused = (serverResponseCode: string | undefined, more = {}) => ({
  responseStatus: 'NO',
  ...(serverResponseCode && { serverResponseCode }),
  ...more,
})
const signIn = { authenticationFailed: true }

// Order matters in these cases. LIMIT means "busy" during a sign-in, though "limit" elsewhere.
// ALERT is no known code, so "Too many" in the text decides. OVERQUOTA gives "limit" until the
// text mentions bandwidth, and SERVERBUG gives "busy" unless the text begins like one of Dovecot's
// two refusals.
test.each([
  ['a wrong password', refused('AUTHENTICATIONFAILED', signIn), 'auth'],
  ['a refused sign-in without a code', refused(undefined, { ...signIn, response: 'Login failed.' }), 'auth'],
  ['a sign-in during an outage', refused('UNAVAILABLE', signIn), 'busy'],
  ['too many sign-ins', refused('LIMIT', signIn), 'busy'],
  [
    'too many connections',
    refused('ALERT', { ...signIn, response: 'Too many simultaneous connections. (Failure)' }),
    'busy',
  ],
  [
    'a sign-in during an internal error of Exchange',
    refused(undefined, { ...signIn, response: 'Server Unavailable. 15' }),
    'busy',
  ],
  ['a full mailbox', refused('OVERQUOTA'), 'limit'],
  ['a full mailbox at Courier', refused('ALERT', { responseText: 'You exceeded your mail quota.' }), 'limit'],
  [
    'a mailbox with too many requests',
    refused('OVERQUOTA', { responseText: 'Account exceeded command or bandwidth limits. (Failure)' }),
    'busy',
  ],
  ['a folder that exists', refused('ALREADYEXISTS'), 'exists'],
  ['a folder that is gone', refused(undefined, { mailboxMissing: true }), 'missing'],
  ['a folder in use', refused('INUSE'), 'busy'],
  ['a refusal without a code', refused(undefined), 'rejected'],
  ['an internal error', refused('SERVERBUG', { responseText: 'Internal error occurred.' }), 'busy'],
  [
    'a missing right at Dovecot',
    refused('SERVERBUG', { responseText: 'BUG: Unknown internal error (0.001 + 0.000 secs).' }),
    'rejected',
  ],
  [
    'a missing right at Dovecot after a search',
    refused('SERVERBUG', { responseText: 'Mail field not cached (0.001 + 0.000 secs).' }),
    'rejected',
  ],
  ['a lost connection', Object.assign(new Error('read'), { code: 'ECONNRESET' }), 'unavailable'],
])('%s', (_, error, kind) => {
  expect(classify(error).kind).toBe(kind)
})
