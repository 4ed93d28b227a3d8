/*
 * Checks which hrefs findTextLinks returns for a table of texts, and that long repetitive texts
 * stay within a limit of processor time. The table compares hrefs alone, so the start and end of a
 * link aren't covered by it.
 */
import { expect, test } from 'vitest'
import { findTextLinks } from './text-links.ts'

test.each([
  ['(see https://example.org/a(b).)', ['https://example.org/a(b)']],
  [
    'Write to ann@example.org, or bo.b+x@mail.example.org!',
    ['mailto:ann%40example.org', 'mailto:bo.b%2Bx%40mail.example.org'],
  ],
  [
    'HTTP://Example.org/?q="x" mailto:ann@example.org?subject=Hi.',
    ['http://example.org/?q=', 'mailto:ann@example.org?subject=Hi'],
  ],
  ['https://me:pw@example.org javascript:x() ann@localhost @ann a@b.c1', []],
  [`${'a'.repeat(65)}@example.org`, []],
  [
    'Müller@gmx.example, info@post.stölting.example 联系ann@example.org吧',
    ['Müller@gmx.example', 'info@post.stölting.example', 'ann@example.org'].map(
      (address) => `mailto:${encodeURIComponent(address)}`,
    ),
  ],
  ['“https://example.org/a” [https://example.org/b].', ['https://example.org/a', 'https://example.org/b']],
  [
    'https://example.org/[c] https://example.org/d。次は（https://example.org/e）',
    ['https://example.org/[c]', 'https://example.org/d', 'https://example.org/e'],
  ],
])('%s', (text, expected) => {
  expect(findTextLinks(text).map(({ href }) => href)).toEqual(expected)
})

test('processes a hostile text of 2 MiB in linear time', () => {
  const size = 2 * 1_024 * 1_024
  for (const unit of [
    'a',
    'a@',
    '@',
    '.',
    'a.a@a.a',
    'http://',
    'http://)',
    'mailto:a@b.cc,',
    'a@b.cc!',
    'http://a.b)].',
  ]) {
    // Counts the processor time of this thread in microseconds, so the limit is 5 seconds and time
    // spent waiting doesn't add to it.
    const before = process.threadCpuUsage()
    findTextLinks(unit.repeat(size / unit.length))
    expect(process.threadCpuUsage(before).user, unit).toBeLessThan(5_000_000)
  }
})
