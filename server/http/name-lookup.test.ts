import { expect, test } from 'vitest'
import { type HostAddress, remembered } from './name-lookup.ts'

test('a host that was found once is reached while nobody tells its address', async () => {
  const home = [{ address: '192.0.2.1', family: 4 }]
  const answers = [Promise.resolve(home), new Promise<HostAddress[]>(() => {})]
  const find = remembered(() => answers.shift()!)
  await find('mail.firm.test')
  // Both wait for the same answer: a third question would have none.
  expect(await Promise.all([find('mail.firm.test'), find('mail.firm.test')])).toEqual([home, home])
})
