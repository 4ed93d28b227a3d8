/*
 * Tables of addresses check the range rules, the stricter rule for feeds and the comparison of
 * different spellings.
 */
import { expect, test } from 'vitest'
import { addressClass, publicFeedAddress, sameAddress } from './public-address.ts'

test.each([
  ['8.8.8.8', 'public', true],
  ['100.128.0.1', 'public', true],
  ['10.1.2.3', 'private', false],
  ['172.31.0.1', 'private', false],
  ['172.32.0.1', 'public', true],
  ['100.64.0.1', 'private', false],
  ['169.254.169.254', 'link-local', false],
  ['198.19.255.255', 'reserved', false],
  ['255.255.255.255', 'reserved', false],
  ['0.1.2.3', 'unspecified', false],
  ['127.1', 'invalid', false],
  ['010.0.0.1', 'invalid', false],
  ['mail.test', 'invalid', false],
  ['::', 'unspecified', false],
  ['::1', 'loopback', false],
  ['::ffff:127.0.0.1', 'loopback', false],
  ['::ffff:7f00:1', 'loopback', false],
  ['::ffff:8.8.8.8', 'public', false],
  ['::8.8.8.8', 'reserved', false],
  ['::10.0.0.1', 'private', false],
  ['64:ff9b::10.0.0.1', 'private', false],
  ['64:ff9b:1::1', 'reserved', false],
  ['2002:c0a8:101::1', 'private', false],
  ['2002:808:808::1', 'public', false],
  ['2001:db8::1', 'reserved', false],
  ['2001:4860:4860::8888', 'public', true],
  ['3fff:123::1', 'public', false],
  ['fd00::1', 'private', false],
  ['fe80::1', 'link-local', false],
  ['fe80::1%eth0', 'invalid', false],
  ['100::1', 'reserved', false],
])('%s is %s, allowed for feeds: %s', (address, kind, feed) => {
  expect(addressClass(address)).toBe(kind)
  expect(publicFeedAddress(address)).toBe(feed)
})

// Without the ffff group, ::7f00:1 keeps its 16 bytes and cannot equal the 4 bytes of 127.0.0.1.
// Text that is no address equals nothing, not even itself.
test.each([
  ['::ffff:192.0.2.7', '192.0.2.7', true],
  ['2001:db8::1', '2001:DB8:0:0:0:0:0:1', true],
  ['10.0.0.1', '10.0.0.2', false],
  ['::7f00:1', '127.0.0.1', false],
  ['mail.test', 'mail.test', false],
])('%s and %s are the same address: %s', (one, other, same) => {
  expect(sameAddress(one, other)).toBe(same)
})
