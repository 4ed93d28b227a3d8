/*
 * Renders the list in a real browser with the app's styles, since the check depends on actual
 * layout.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { Store } from '../../lib/store.ts'
import '../../styles/index.css'
import { TransferList } from './TransferList.tsx'

test('interrupted uploads of photos can be told apart on a phone', async () => {
  const photo = { id: 'a', name: 'IMG_20261231_0801.jpg', size: 1, status: 'blocked' as const }
  const tools = () => <button type="button">Original file</button>
  const screen = await render(
    <div style={{ width: 324 }}>
      <TransferList rows={[photo]} names={new Store({})} busy={false} tools={tools} />
    </div>,
  )
  const name = screen.getByRole('textbox').element()
  // Text that overflows an input makes its scroll width larger than its client width, so equality
  // means the whole name is visible.
  expect(name.scrollWidth).toBe(name.clientWidth)
})
