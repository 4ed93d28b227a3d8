/*
 * Checks the verdicts and details that `authenticationSummary` derives from Authentication-Results
 * headers. The `results` helper puts checks behind the name of the server that `summary` trusts by
 * default, so a case only has to state what differs. The tests go from single verdicts to syntax,
 * trust in the server, rejected headers and parsing time.
 */
import { describe, expect, test } from 'vitest'
import { AUTH_HEADER, authenticationSummary } from './authentication-results.ts'

/**
 * Passing undefined for `email` selects the default address, which lets a test change only
 * `trustedServer`.
 */
const summary = (headers: unknown, email = 'ada@shop.example', trustedServer = 'mx.tavro.example') =>
  authenticationSummary({ [AUTH_HEADER]: headers, from: email ? [{ email }] : null }, trustedServer)
const results = (...each: string[]) => [`mx.tavro.example; ${each.join('; ')}`]

// Each row holds the verdict, the checks and, if it matters, another From address.
// `mail.shop.example` verifies `shop.example` as its subdomain, but not `news.shop.example`, since
// neither of these two ends with the other. A DMARC failure outweighs any pass, whereas a failed
// SPF check beside a DKIM pass for another domain only gives `unverified`.
test.each([
  ['verified', ['dmarc=pass header.from=shop.example']],
  ['unverified', ['dmarc=pass header.from=other.example']],
  ['unverified', ['dmarc=pass']],
  ['failed', ['dkim=pass header.d=shop.example', 'dmarc=fail']],
  ['failed', ['dmarc=pass header.from=shop.example', 'dmarc=fail header.from=other.example']],
  ['unverified', ['dmarc=pass header.from=shop.example', 'dmarc=none header.from=other.example']],
  ['verified', ['dkim=pass header.d=mail.shop.example']],
  ['unverified', ['dkim=pass header.d=other.example']],
  ['unverified', ['dkim=pass header.d=mail.shop.example'], 'ada@news.shop.example'],
  ['unverified', ['dkim=pass']],
  ['verified', ['spf=fail smtp.mailfrom=x@shop.example', 'dkim=pass header.i="@shop.example"']],
  ['unverified', ['spf=fail', 'dkim=pass header.d=other.example']],
  ['unverified', ['spf=softfail smtp.helo=shop.example']],
  ['unverified', ['spf=pass smtp.mailfrom="ada@shop.example"@other.example']],
  ['unverified', ['dkim=pass header.d=other.example reason="no header.d=shop.example"']],
  ['unverified', ['dkim=pass header.d=other.example'], 'ada@shop.example\u200b'],
  ['failed', ['dkim=permerror']],
  ['unverified', ['dmarc=permerror']],
])('%s: %j', (verdict, checks, email = 'ada@shop.example') => {
  expect(summary(results(...checks), email)?.verdict).toBe(verdict)
})

test('parses all syntax of RFC 8601', () => {
  // The semicolons in the comment and in the quoted reason must not split the header. `arc` is no
  // known method and `odd` no known result, so three of the five checks remain.
  const header = [
    'MX.Tavro.Example. 1 (a comment; (nested \\) ) with spf=fail);',
    '\tdkim/1 = HardFail reason="a; dmarc=pass" header.d=Shop.Example.;',
    '\tspf=pass smtp.mailfrom="ada@bounce.shop.example" ; arc=pass; dkim=odd; dmarc=none header.from=shop.example',
  ].join('\r\n')
  // The blank header is skipped and the forged one comes after the topmost, so neither counts. SPF
  // passes for a subdomain of the From domain, which verifies the sender despite the failed DKIM
  // check. The checks come back in display order, not in header order.
  expect(summary(['  ', header, 'forged.example; dmarc=pass'])).toEqual({
    verdict: 'verified',
    server: 'mx.tavro.example',
    fromDomain: 'shop.example',
    checks: [
      { method: 'dmarc', result: 'none', domain: 'shop.example' },
      { method: 'dkim', result: 'fail', domain: 'shop.example' },
      { method: 'spf', result: 'pass', domain: 'bounce.shop.example' },
    ],
  })
})

test('only the trusted server can verify a sender, but any server can report a failure', () => {
  const passed = results('dmarc=pass header.from=shop.example')
  expect(summary(passed, undefined, 'mx.other.example')?.verdict).toBe('unverified')
  expect(summary(results('dmarc=fail'), undefined, 'mx.other.example')?.verdict).toBe('failed')
  // Without a trusted server, anything but `failed` is withheld, hence undefined for the pass and
  // the soft failure.
  const withoutServer = (...checks: string[]) =>
    authenticationSummary({ [AUTH_HEADER]: results(...checks), from: [] })?.verdict
  expect([withoutServer('dmarc=pass'), withoutServer('spf=softfail'), withoutServer('dmarc=fail')]).toEqual([
    undefined,
    undefined,
    'failed',
  ])
})

// `localhost` has no dot and is no valid server name, and the valid header below it is not tried
// instead. In the comment case, the quoted parenthesis is ignored and `(a)` is balanced, so the
// next `)` makes the depth negative.
describe('returns no summary', () => {
  test.each([
    ['without the header', null],
    [
      'if the topmost header has no valid server name, whatever the others contain',
      ['localhost; dmarc=pass', 'mx.tavro.example; dmarc=pass'],
    ],
    ['for a header that is too long', [`mx.tavro.example; dmarc=pass (${'x'.repeat(8192)})`]],
    ['without a result', ['mx.tavro.example; none']],
    [
      'if a comment is closed too early',
      ['mx.tavro.example; spf=none smtp.mailfrom="a)b"@c.example (a) ); dmarc=pass header.from=shop.example'],
    ],
    [
      'if a quoted string is not closed',
      ['mx.tavro.example; dmarc=pass header.from=shop.example; spf=none smtp.mailfrom="a'],
    ],
  ])('%s', (_, headers) => {
    expect(summary(headers)).toBeUndefined()
  })
})

test('parses hostile headers quickly', () => {
  const start = performance.now()
  // Dividing by the filler's length keeps each header near 8,000 characters, below the limit of
  // 8,192 above which it would be rejected unparsed.
  for (const filler of ['a', '(', '"', 'a.b ', '\\"', ' '])
    summary([`mx.tavro.example; dkim=pass ${filler.repeat(8000 / filler.length)}`])
  // The limit covers all six headers together.
  expect(performance.now() - start).toBeLessThan(1_000)
})
