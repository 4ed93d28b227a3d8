/*
 * Checks which failures are repeated when the connection returns. `load` fails twice and would
 * then succeed, so one repetition too many shows up as a third call.
 */
import { useEffect } from 'react'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { ApiError } from '../api/request.ts'
import { reportReturn } from '../lib/environment.ts'
import { useLatestRequest } from './use-latest-request.ts'

function Loader({ load }: { load(): Promise<string> }) {
  const { data, error, run } = useLatestRequest<string>('Failed')
  // `load` has to stay the same function between renderings, or each new one would send another
  // request.
  useEffect(() => void run(load), [run, load])
  return error || data
}

test('repeats a request that failed without a connection as soon as there is one again, but no other', async () => {
  const load = vi.fn(async () => 'Loaded')
  load.mockRejectedValueOnce(new ApiError(503, 'CONNECTION_FAILED', 'No connection'))
  load.mockRejectedValueOnce(new ApiError(404, 'GONE', 'It was deleted'))
  const screen = await render(<Loader load={load} />)
  await expect.element(screen.getByText('No connection')).toBeVisible()
  reportReturn()
  await expect.element(screen.getByText('It was deleted')).toBeVisible()
  reportReturn()
  // One call comes from mounting and one from the first return. The 404 has another code, so the
  // second return adds none.
  expect(load).toHaveBeenCalledTimes(2)
})
