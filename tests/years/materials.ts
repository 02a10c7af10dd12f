/*
 * Plays random acts of a warehouse against the material and application APIs and keeps its own
 * account of what they should have changed. An act picks something from the Book, makes the call,
 * compares the answer with what the Book predicts, and then changes the Book accordingly. settle()
 * runs first and takes out what ended with leavers, since predictions from their parcels would be
 * wrong. An Item is one shared object: parcels, applications and bookings point at it, so its
 * counts change for all of them at once. holds() compares the Book with the server's lists.
 */
import { expect } from 'vitest'
import { applicationApi, materialApi } from '~/model/api'
import type { Dice, Life } from './life'
import type { Company, Place, Town } from './town'
import type { Person } from './world'

/**
 * Stock and out of a company's items add up to `moved`, less what its records held at the start.
 * After booking in 30 and handing out 10 it is 20 and 10, moved 30; once a parcel of 4 is
 * collected it is 20 and 6, moved 26.
 */
interface Item {
  id: number
  company: Company
  name: string
  price: string
  brand: string
  /** In the warehouse, and handed out but not yet collected. */
  stock: number
  out: number
}
/**
 * Quantities are for one receiver. The items are the ones of the book, not copies.
 */
type Wanted = { item: Item; quantity: number }[]
/** What somebody has to collect, as long as they work there. */
interface Parcel {
  id: number
  code: string
  place: Place
  things: Wanted
  /** By which it was handed out, together with others. */
  press: number
  /**
   * A collected parcel stays in the book, so that later acts can meet the refusals for it and
   * holds() can look for it among the collected ones.
   */
  isCollected?: boolean
}
interface Book {
  town: Town
  items: Item[]
  parcels: Parcel[]
  /**
   * Waiting for a decision. Nothing is set aside for these: the counts change when one is agreed
   * to.
   */
  asked: { id: number; place: Place; things: Wanted }[]
  /** What came in, as it was booked. */
  came: { id: number; item: Item; quantity: number }[]
  /** What ever came in less what was collected, by the records of the warehouse. */
  moved: Map<Company, number>
}

/**
 * One page has to hold everything that is compared, so no list may grow beyond 500 records.
 */
const all = { pageSize: 500, page: 1, pageNumber: 1 }
/**
 * Empties and refills the same array, because acts hold on to `items`, `parcels` and `asked` taken
 * from the book; a new array would leave them with the old one.
 */
const without = <T>(list: T[], gone: (one: T) => boolean) =>
  void list.splice(0, Infinity, ...list.filter(one => !gone(one)))
const bosses = ({ town }: Book) => town.bosses
/**
 * `to` gives the direction for each count, and a missing one leaves it alone: { stock: -1, out: 1
 * } with a quantity of 4 moves 4 from stock to out.
 */
const add = (things: Wanted, to: { stock?: number; out?: number }) => {
  for (const { item, quantity } of things) {
    item.stock += (to.stock ?? 0) * quantity
    item.out += (to.out ?? 0) * quantity
  }
}
/**
 * Names the first item that runs short, in the words expected from the server, or gives '' if
 * there is enough. `times` is the number of receivers: 3 each for 2 people need 6, so a stock of 5
 * is short.
 */
const lack = (things: Wanted, times = 1) => {
  const short = things.find(({ item, quantity }) => quantity * times > item.stock)
  return short ? `${short.item.name}库存不足` : ''
}
/** What leavers never collected is back in the warehouse, and what they applied for has ended. */
const settle = (book: Book) => {
  const isOver = ({ place }: { place: Place }) => !book.town.isListed(place)
  // The things go back before the parcels are dropped, as nothing would tell afterwards what they
  // held. A second call finds none of them left and changes nothing, so it can be called at will.
  for (const parcel of book.parcels)
    if (isOver(parcel) && !parcel.isCollected) add(parcel.things, { stock: 1, out: -1 })
  without(book.parcels, parcel => isOver(parcel) && !parcel.isCollected)
  without(book.asked, isOver)
  return book
}
/**
 * Collected parcels count as well, so a boss may be picked who has nothing but refusals to meet.
 */
const has = (some: 'parcels' | 'asked') => (book: Book) =>
  bosses(book).filter(boss => settle(book)[some].some(it => it.place.company.boss === boss))
/**
 * At most two items, 1 to 6 of each, without a look at the stock, so that shortages come up. It
 * may be empty, and callers have to stop then.
 */
const some = ({ items }: Book, company: Company, dice: Dice): Wanted =>
  items
    .filter(item => item.company === company && dice.chance(50))
    .slice(0, 2)
    .map(item => ({ item, quantity: 1 + dice.below(6) }))
const sent = (things: Wanted) =>
  things.map(({ item, quantity }) => ({
    materialId: item.id,
    quantity,
    name: item.name,
    url: '',
    stockQuantity: item.stock,
  }))
/** Each has one to collect, the newest ones of the company. */
const hand = async ({ town, parcels }: Book, places: Place[], things: Wanted) => {
  // Parcels of one call share this number; by it 'takes something back' finds the others. The
  // counter also makes names, so the numbers have gaps but don't repeat within a life.
  const press = ++count
  // There must be at least one place, all of the same company.
  const [{ company }] = places
  const { records } = await town.need(
    company.boss,
    () => materialApi.getDistributeList({ ...all, pageSize: places.length } as object),
    company,
  )
  // The newest record belongs to the last receiver, hence the reversed walk: for places A and B,
  // records[0] is B's and records[1] is A's.
  for (const [at, place] of places.toReversed().entries()) {
    const { id, code, ownerName, materialDistributeDetails } = records[at]
    expect([ownerName, materialDistributeDetails.map(it => [Number(it.materialId), it.quantity])]).toEqual([
      place.person.name,
      things.map(({ item, quantity }) => [item.id, quantity]),
    ])
    // Runs once for each receiver, so 3 each for two people take 6 from stock.
    add(things, { stock: -1, out: 1 })
    parcels.push({ id: Number(id), code, place, things, press })
  }
}

/** Of names and prices, from the beginning of each life on. */
let count = 0
/**
 * Makes an act of a boss for their own company. `does` gets a settled book, and `by` has to name
 * only bosses for whom it finds something to pick.
 */
const boss = (
  does: (book: Book, who: Person, company: Company, dice: Dice) => unknown,
  by: (book: Book) => Person[] = bosses,
  often = 3,
): Life<Book>['acts'][string] => ({
  often,
  by,
  does: async (who, book, dice) => does(settle(book), who, book.town.ledBy(who), dice),
})
const withItems = (book: Book) => bosses(book).filter(boss => book.items.some(({ company }) => company.boss === boss))

/** Things come into the warehouse, are handed out, applied for, collected and taken back; nothing is ever lost or there twice. */
export const materials: Life<Book> = {
  begins: async town => {
    // The counter belongs to the module, so without this a second life would start with other
    // names and prices than the first.
    count = 0
    // What the demo has there stays out of it, but for the records.
    const book: Book = { town, items: [], parcels: [], asked: [], came: [], moved: new Map() }
    // The sum starts from what the records already hold, as holds() compares the whole sum and not
    // just what was added here.
    for (const company of town.companies) book.moved.set(company, await movedIn(book, company))
    return book
  },
  acts: {
    'adds a thing': boss(async ({ town, items }, who, company) => {
      // Five things in a company are enough.
      if (items.filter(item => item.company === company).length > 4) return
      const { id: annexId } = await town.upload(who, company, { fileName: '图.png', bizCode: '10401' })
      const item = { name: `物品${++count}`, price: '1.00', brand: '甲' }
      await town.need(who, () => materialApi.addWrite({ ...item, attachments: [{ annexId }] }), company)
      const { records } = await town.need(who, () => materialApi.getWriteList({ type: 2, ...all } as object), company)
      // The list has the newest first, so the first record is the one just added.
      items.push({ ...item, id: Number(records[0].id), company, stock: 0, out: 0 })
    }),
    'changes a thing while a colleague does': boss(async ({ town, items }, who, company, dice) => {
      const item = dice.pick(items.filter(item => item.company === company))
      const { records } = await town.need(who, () => materialApi.getWriteList({ type: 2, ...all } as object), company)
      const { name, price, brand, attachments } = records.find(({ id }) => Number(id) === item.id)!
      // What both had before them when they opened the form. Each save sends it along, so that the
      // server can tell which fields were changed.
      const opened = { name, price, brand, attachments }
      const save = (fields: object) =>
        town.ask(who, () => materialApi.putWrite(item.id, { ...opened, ...fields, opened }), company)
      const next = `${++count}.00`
      expect((await save({ price: next })).msg).toBe('修改成功')
      // Sends the old price again, but as it equals the opened one it must not undo the price
      // saved just before.
      expect((await save({ brand: `品牌${count}` })).msg).toBe('修改成功')
      // This one does change the price, which by now differs from the opened one, so it is
      // refused.
      expect((await save({ price: `${++count}.50` })).msg).toBe('内容已被他人修改，请核对后提交')
      // The refused save has raised the counter once more. From 7, the price becomes 8.00 and the
      // brand 品牌8, while 9.50 is turned down and count is 9.
      Object.assign(item, { price: next, brand: `品牌${count - 1}` })
    }, withItems),
    'removes a thing': boss(
      async ({ town, items, asked }, who, company, dice) => {
        const item = dice.pick(items.filter(item => item.company === company))
        const { code } = await town.ask(who, () => materialApi.delWrite(item.id, undefined), company)
        // What is in stock or waits to be collected keeps a thing from being removed; collected
        // ones don't.
        expect(code === 0).toBe(!item.stock && !item.out)
        if (code) return
        without(items, other => other === item)
        // An application ends as a whole even if just one of its things is gone. The entries in
        // `came` stay, for the refusal they lead to later.
        without(asked, ({ things }) => things.some(thing => thing.item === item))
      },
      withItems,
      1,
    ),
    'books something in': boss(
      async ({ town, items, came, moved }, who, company, dice) => {
        const [item, quantity] = [dice.pick(items.filter(item => item.company === company)), 1 + dice.below(30)]
        await town.need(who, () => materialApi.addMaterial({ materialId: item.id, quantity }), company)
        const { records } = await town.need(
          who,
          () => materialApi.getMaterialList({ stockType: 1, ...all } as object),
          company,
        )
        // Again the newest record comes first; its id is needed to cancel the booking later.
        came.push({ id: Number(records[0].id), item, quantity })
        item.stock += quantity
        moved.set(company, moved.get(company)! + quantity)
      },
      withItems,
      8,
    ),
    'finds out that something never came': boss(
      async ({ town, items, came, moved }, who, company, dice) => {
        // One of the company's last five bookings, maybe of a thing that has been removed since.
        const one = dice.pick(came.filter(({ item }) => item.company === company).slice(-5))
        const { id, item, quantity } = one
        const { code, msg } = await town.ask(who, () => materialApi.delMaterial(id), company)
        // Removal is looked at before stock. Of 10 booked in with 4 handed out since, 6 are left,
        // which is less than 10, so the booking can't be cancelled.
        const refusal = !items.includes(item)
          ? `${item.name}已被删除`
          : item.stock < quantity && `${item.name}库存不足，请先录入正确数量，再取消`
        expect(code ? msg : '').toBe(refusal || '')
        if (refusal) return
        came.splice(came.indexOf(one), 1)
        item.stock -= quantity
        moved.set(company, moved.get(company)! - quantity)
      },
      ({ came }) => came.map(({ item }) => item.company.boss),
    ),

    'hands things out': boss(
      async (book, who, company, dice) => {
        const { town } = book
        // Somebody drawn twice gets one parcel, so there are one to three receivers.
        const things = some(book, company, dice)
        const places = [
          ...new Set(Array.from({ length: 1 + dice.below(3) }, () => dice.pick(town.colleagues(company)))),
        ]
        if (!things.length) return
        const { msg } = await town.ask(
          who,
          () =>
            materialApi.addDistribute({
              distributeType: 1,
              employees: places.map(({ person }) => ({ userId: person.id })),
              distributeDetails: sent(things),
            }),
          company,
        )
        // It is all or nothing: if the stock doesn't reach for everybody together, nobody gets
        // anything and the book stays as it is.
        const short = lack(things, places.length)
        expect(msg).toBe(short || '分发成功')
        if (!short) await hand(book, places, things)
      },
      withItems,
      6,
    ),
    'takes something back': boss(
      async ({ town, parcels }, who, company, dice) => {
        const parcel = dice.pick(parcels.filter(({ place }) => place.company === company))
        const { msg, data } = await town.ask(who, () => materialApi.delDistribute(parcel.id), company)
        expect(msg).toBe(parcel.isCollected ? '该物资已领取，不能取消' : '取消成功')
        if (parcel.isCollected) return
        // Found before anything is dropped. Collected ones don't count, as they can't be taken
        // back.
        const others = parcels.filter(it => it !== parcel && it.press === parcel.press && !it.isCollected)
        expect(data?.others ?? 0, 'handed out together').toBe(others.length)
        // `together` comes with the answer, so the rest can only be taken back if there is one.
        const isAll = !!data && dice.chance(50)
        if (isAll) await town.need(who, () => materialApi.delDistributeTogether(Number(data.together)), company)
        for (const back of [parcel, ...(isAll ? others : [])]) {
          add(back.things, { stock: 1, out: -1 })
          without(parcels, other => other === back)
        }
      },
      has('parcels'),
      6,
    ),
    'scans what somebody collects': boss(
      async ({ town, parcels, moved }, who, company, dice) => {
        const parcel = dice.pick(parcels.filter(({ place }) => place.company === company))
        const { msg } = await town.ask(who, () => materialApi.getDistributeWriteOff({ code: parcel.code }), company)
        expect(msg).toBe(parcel.isCollected ? '该物资已核销' : '核销成功')
        if (parcel.isCollected) return
        parcel.isCollected = true
        // Collected things leave `out` without returning to stock, and now the records of the
        // warehouse count them as gone.
        add(parcel.things, { out: -1 })
        moved.set(company, moved.get(company)! - parcel.things.reduce((sum, { quantity }) => sum + quantity, 0))
      },
      has('parcels'),
      6,
    ),

    'applies for things': {
      often: 6,
      by: ({ town, items }) =>
        town
          .staff()
          .filter(({ company }) => items.some(item => item.company === company))
          .map(({ person }) => person),
      async does(who, book, dice) {
        // This act isn't made by boss(), so it has to settle the book itself.
        const { town, asked } = settle(book)
        const company = dice.pick(
          town.companiesOf(who).filter(company => book.items.some(item => item.company === company)),
        )
        const things = some(book, company, dice)
        if (!things.length) return
        const body = {
          applicationType: 22,
          params: [{ code: 'purpose', value: '排练', name: '用途' }],
          itemDetails: sent(things),
          auditUser: [{ id: company.boss.id }],
        }
        const { code, msg } = await town.ask(who, () => applicationApi.submit(body), company)
        // An application is checked against the stock as well, for one receiver.
        expect(code ? msg : '').toBe(lack(things))
        if (code) return
        const mine = await town.need(
          who,
          () => applicationApi.myApplication({ pageSize: 1, organizationId: company.id } as object),
          company,
        )
        asked.push({ id: Number(mine.records[0].id), place: town.placeOf(who, company)!, things })
      },
    },
    'decides on what was applied for': boss(
      async (book, who, company, dice) => {
        const { town, asked } = book
        const wanted = dice.pick(asked.filter(({ place }) => place.company === company))
        const agrees = dice.chance(80)
        const { code, msg } = await town.ask(
          who,
          () =>
            (agrees ? applicationApi.auditPass : applicationApi.auditReject)({
              applicationId: wanted.id,
              auditOpinion: '',
            }),
          company,
        )
        // It waits until there is enough.
        const short = agrees ? lack(wanted.things) : ''
        // A rejection needs no stock, so it has to succeed. An agreement that falls short leaves
        // the application waiting, and a later decision may pick it again.
        expect(code ? msg : '').toBe(short)
        if (short) return
        without(asked, other => other === wanted)
        if (!agrees) return
        // Who has had a paper agreed to has worked there.
        const { id, place } = wanted
        town.applications.push({ ...place, id, type: 22, place, approvers: [], state: 'agreed', filed: Date.now() })
        // The things leave the stock now, in a parcel that has no others beside it.
        await hand(book, [place], wanted.things)
      },
      has('asked'),
      6,
    ),
  },

  async holds(book) {
    const { town, items, parcels, moved } = settle(book)
    for (const company of town.companies) {
      const { records } = await town.need(
        company.boss,
        () => materialApi.getWriteList({ type: 2, ...all } as object),
        company,
      )
      // Puts an item and its two counts into one line, so that both sides can be sorted and
      // compared whatever their order.
      const told = (it: { id: unknown; name: string; price: string; brand: string }, stock: number, out: number) =>
        `${it.id} ${it.name} ${it.price} ${it.brand}: ${stock}, ${out}`
      // Items from the demo are left out on both sides.
      const own = items.filter(item => item.company === company)
      expect(
        records
          .filter(({ id }) => own.some(item => item.id === Number(id)))
          .map(it => told(it, it.stockQuantity, it.waitOutQuantity))
          .sort(),
        `warehouse of ${company.name}`,
      ).toEqual(own.map(it => told(it, it.stock, it.out)).sort())
      expect(await movedIn(book, company), `records of ${company.name}`).toBe(moved.get(company))
    }
    const who = town.reader()
    for (const company of town.companiesOf(who))
      for (const status of [0, 1]) {
        const { records } = await town.need(
          who,
          () => materialApi.getDistributeOwnerList({ status, ...all } as object),
          company,
        )
        // isCollected is missing until the scan, so both sides are turned into booleans.
        const own = parcels.filter(
          ({ place, isCollected }) => place.person === who && place.company === company && !!isCollected === !!status,
        )
        // Other parcels may be listed too; those in the book must be.
        for (const { id } of own)
          expect(
            records.map(it => Number(it.id)),
            `what ${who.name} ${status ? 'has collected' : 'can collect'} in ${company.name}`,
          ).toContain(id)
      }
  },
}

/**
 * Sums the records of what came in and takes off those of what went out. With 30 booked in and 4
 * collected it gives 26, however many are still waiting to be collected.
 */
const movedIn = async ({ town }: Book, company: Company) => {
  const [came, went] = await Promise.all(
    [1, 0].map(async stockType => {
      const { records } = await town.need(
        company.boss,
        () => materialApi.getMaterialList({ stockType, ...all } as object),
        company,
      )
      return records.reduce((sum, { quantity }) => sum + quantity, 0)
    }),
  )
  return came - went
}
