import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import './contact-editor.css'

test('phones show the button that adds a person with a long address to a group', async () => {
  const screen = await render(
    <ul className="member-list" style={{ width: 290 }}>
      <li>
        <span>katarzyna.wisniewska.1948@poczta.szkola.example</span>
        <button type="button">Add</button>
      </li>
    </ul>,
  )
  const list = screen.getByRole('list').element()
  expect(list.scrollWidth).toBeLessThanOrEqual(list.clientWidth)
})
