import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { Avatar } from './Avatar.tsx'

test('a portrait photo does not make its row higher', async () => {
  const { container } = await render(
    <Avatar name="Ada">
      <img src="data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='30' height='40'/>" alt="" />
    </Avatar>,
  )
  await container.querySelector('img')!.decode()
  expect(container.clientHeight).toBe(38)
})
