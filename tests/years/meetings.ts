/*
 * Plays random acts around meeting rooms, meetings and invitations against the meeting API and
 * keeps in the Book what should be true after each. A room is asked for by a paper; once that is
 * agreed to, its meeting enters the Book without an id, and note() looks the id up. Until then
 * toCome() leaves the meeting out, so no act can pick it, though it already takes up the room.
 * settle() and valid() apply what follows when people leave. holds() runs note() before settle(),
 * then compares invitations, rooms and meetings with the server and with what people were told.
 */
import { expect } from 'vitest'
import { meetingApi } from '~/model/api'
import { nowText, readMoment } from '~/model/rules/dates'
import { bookedOn, bookingTime, overlaps, type Span, textOfSpan } from '~/model/rules/meetingTimes'
import { dayAfter } from './hours'
import type { Dice, Life } from './life'
import { lastTold, toldIn } from './told'
import type { Application, Company, Town } from './town'
import type { Person } from './world'

/**
 * One object stands for the room through renaming, deleting and making anew. Meetings and papers
 * refer to it and compare it by identity.
 */
interface Room {
  id: number
  company: Company
  name: string
  containNumber: number
  isOpen: boolean
  /** Deleted, maybe by mistake. */
  isGone?: boolean
}
interface Meeting {
  /**
   * 0 until note() has found it.
   */
  id: number
  room: Room
  day: string
  span: Span
  title: string
  /** Beside the room, or in its place since that was closed. */
  location?: string
  isElsewhere?: boolean
  organizer: Person
  /** 0 comes, 1 hasn't answered, 2 doesn't come. */
  people: Map<Person, number>
  /** What they said to each time that it has had. */
  answers: Map<string, number>
}
/**
 * Answers are numbered differently here than for a meeting: a 1 means coming, not waiting.
 */
interface Invitation {
  id: number
  company: Company
  inviter: Person
  ends: string
  /**
   * Stays true once set, even if the inviter comes back.
   */
  isRevoked: boolean
  /** 0 hasn't answered, 1 comes, 2 doesn't. */
  people: Map<Person, number>
}
/** A paper that asks for a room. */
type Wish = Application & { wants?: Pick<Meeting, 'room' | 'day' | 'span'> }
interface Book {
  town: Town
  rooms: Room[]
  meetings: Meeting[]
  invitations: Invitation[]
}

const all: object = { pageSize: 500 }
/** As their page says it beside the room. */
const placeOf = ({ room, location = '', isElsewhere }: Meeting) => (isElsewhere || room.isOpen ? location : '')
const endOf = ({ day, span }: Meeting) => bookedOn(day, span).meetingEndTime
/** Once they are known by their ids. */
const toCome = ({ meetings }: Book) => meetings.filter(meeting => meeting.id && endOf(meeting) > nowText())
/**
 * Takes just the rooms, so that acts can call it without the whole book.
 */
const standing = ({ rooms }: Pick<Book, 'rooms'>) => rooms.filter(({ isGone }) => !isGone)
/**
 * Names a boss once for each room, so the same person can come up several times.
 */
const bossesOf = (rooms: Room[]) => rooms.map(({ company }) => company.boss)
/** Whoever goes at midnight may be gone for these already. */
const present = (town: Town, company: Company) => town.members(company).filter(person => town.placeOf(person, company))
/**
 * The entry has to be in the list: for a missing one indexOf gives -1, and splice would take out
 * the last entry.
 */
const drop = <T>(list: T[], one: T) => void list.splice(list.indexOf(one), 1)
/**
 * Made of the start without the end, so a meeting that just gets longer or shorter keeps its
 * answers.
 */
const timeOf = ({ id }: Person, { day, span }: Pick<Meeting, 'day' | 'span'>) => `${id} ${day} ${span.from}`
/** Whoever is gone is asked anew when they come back. */
const dropGuest = ({ people, answers }: Meeting, person: Person) => {
  people.delete(person)
  // The space after the id matters: without it, dropping person 1 would also forget the answers of
  // person 12.
  for (const key of answers.keys()) if (key.startsWith(`${person.id} `)) answers.delete(key)
}
/**
 * Meetings without an id count too, as they hold the room already; those held elsewhere don't.
 * `own` leaves out the meeting that is being moved. Whether the room is open is for the caller to
 * check.
 */
const isFree = (book: Book, room: Room, day: string, span: Span, own?: Meeting) =>
  !book.meetings.some(
    other =>
      other !== own && !other.isElsewhere && other.room === room && other.day === day && overlaps(other.span, span),
  )
/**
 * As text, to be compared with nowText().
 */
const startOf = (day: string, span: Span) => bookedOn(day, span).meetingStartTime
/** From today on. */
const someDay = ({ town }: Book, dice: Dice) => dayAfter(town.today(), dice.below(15))
/**
 * Starts run from 480 to 690 in steps of 30 and lengths from 30 to 180, so that times in the same
 * room often overlap.
 */
const someSpan = (dice: Dice): Span => {
  const from = (16 + dice.below(8)) * 30
  return { from, to: from + 30 * (1 + dice.below(6)) }
}

/** What was agreed stands among the organizer's plans. */
const note = async (book: Book) => {
  // filter() gives a new array, so dropping from book.meetings inside the loop skips nobody.
  for (const meeting of book.meetings.filter(({ id }) => !id)) {
    const { organizer, room, day, span } = meeting
    expect(isFree(book, room, day, span, meeting), 'nobody else has the room at that time').toBe(true)
    // Who has left since it was agreed comes to no meeting.
    if (!book.town.placeOf(organizer, room.company)) drop(book.meetings, meeting)
    // The list can only be read as the organizer. While they aren't here the id stays 0, and the
    // next call tries again.
    if (!book.town.isHere(organizer) || !book.meetings.includes(meeting)) continue
    const { records } = await book.town.need(
      organizer,
      () => meetingApi.queryschedule({ ...all, organizationId: room.company.id }),
      room.company,
    )
    const { meetingStartTime } = bookedOn(day, span)
    // A record fits if it starts at that time, was made by the organizer and isn't known under
    // another meeting yet. If none does, Number(undefined) gives NaN, which the check below
    // catches.
    meeting.id = Number(
      records.find(
        it =>
          it.meetingStartTime === meetingStartTime &&
          it.ifSelfCreate &&
          !book.meetings.some(({ id }) => id === Number(it.id)),
      )?.id,
    )
    expect(meeting.id, `${meeting.title} on ${meetingStartTime}`).toBeTruthy()
  }
}

/** Their meetings go on with somebody who comes, or there are none; nobody waits for who has left. */
const settle = async (book: Book) => {
  for (const meeting of toCome(book)) {
    const { people, organizer, room } = meeting
    // This comes before the heirs are chosen: the organizer is among the people as well and would
    // otherwise inherit their own meeting.
    for (const person of people.keys()) if (!book.town.placeOf(person, room.company)) dropGuest(meeting, person)
    if (book.town.placeOf(organizer, room.company)) continue
    // Whoever hasn't answered can take over too; whoever declined can't.
    const heirs = [...people].filter(([, status]) => status < 2).map(([person]) => person)
    const [reader] = heirs
    // With nobody left to take it over, the meeting ends and its room is free.
    if (!reader) {
      drop(book.meetings, meeting)
      continue
    }
    // Asks as an heir if that one is here, otherwise as the boss. partakeName is JSON text, and
    // ifOrganizer in it marks whom the server has chosen.
    const names = JSON.parse(
      (
        await book.town.need(
          book.town.isHere(reader) ? reader : room.company.boss,
          () => meetingApi.scheduledetail(meeting.id),
          room.company,
        )
      )?.partakeName ?? '[]',
    ) as { userId: number; ifOrganizer: number }[]
    const heir = heirs.find(({ id }) => names.some(it => it.userId === id && it.ifOrganizer))
    if (book.town.isHere(reader))
      expect(heir?.name, `somebody who comes organizes what ${organizer.name} has left`).toBeTruthy()
    // The choice is the server's; the first heir stands in when the answer names none of them,
    // which is accepted just when that heir isn't here.
    meeting.organizer = heir ?? heirs[0]
  }
}

/** Who leaves calls off what they invited to. Of whoever has left it says nothing: they may still be colleagues elsewhere. */
const valid = ({ invitations, town: { placeOf } }: Book) =>
  invitations.filter(invitation => {
    // Changes the book while filtering: guests who left are taken out, and an invitation is
    // revoked if its inviter left before it ended. One that is over stays unrevoked but isn't
    // returned either.
    const { inviter, company, people, ends } = invitation
    for (const person of people.keys()) if (!placeOf(person, company)) people.delete(person)
    invitation.isRevoked ||= ends > nowText() && !placeOf(inviter, company)
    return !invitation.isRevoked && ends > nowText()
  })

/** Whose paper waits for a room that they can't have reads that. */
const checkApplicants = ({ town, meetings }: Book) => {
  for (const { person, application } of town.waiting()) {
    const { wants } = application as Wish
    if (!wants) continue
    const { room, day, span } = wants
    // All bookings that overlap are needed, since the first one found might belong to a leaver.
    const inTheWay = meetings.filter(
      it => it.room === room && !it.isElsewhere && it.day === day && overlaps(it.span, span),
    )
    // What leavers have booked is free from midnight on, or at once.
    const isTaken = inTheWay.some(({ organizer }) => organizer !== person && town.placeOf(organizer, room.company))
    if (room.isOpen && !isTaken) continue
    const time = bookingTime(bookedOn(day, span))
    // A message may carry an older name of the room. Everything from the first space or 已停用 on is
    // cut off, with any 改 before it, so 会议室1改 is compared as 会议室1 and isn't mixed up with 会议室12.
    const [said = ''] = toldIn(town.world.office, person, room.isOpen ? `${time} 已` : '已停用，请撤回').filter(
      text => text.replace(/改*( |已停用).*/, '') === room.name.replace(/改+$/, ''),
    )
    // Without a fitting message `said` is empty, and that fails here.
    expect(said, `${person.name} knows that ${room.name} can’t be had ${time}`).toMatch(/已被.*预定|已停用/)
  }
  return Promise.resolve()
}

/**
 * Needs just below(), so begins() can pass a fixed one and get rooms for 5.
 */
const makeRoom = async (who: Person, { town, rooms }: Book, dice: Pick<Dice, 'below'>) => {
  const company = town.ledBy(who)
  // Rooms are marked as gone but not taken out of the list, so its length gives a new number each
  // time, across all companies.
  const [name, containNumber] = [`会议室${rooms.length + 1}`, 2 + dice.below(6)]
  await town.need(who, () => meetingApi.createmeet({ name, containNumber, position: '一层', deviceType: '1' }), company)
  const { records } = await town.need(who, () => meetingApi.querymeet(all), company)
  const { id } = records.find(room => room.name === name)!
  rooms.push({ id: Number(id), company, name, containNumber, isOpen: true })
}

/** Rooms are made, closed and booked, meetings moved, answered, left and cancelled; people are invited, too, and answer. */
export const meetings: Life<Book> = {
  async begins(town) {
    const book: Book = { town, rooms: [], meetings: [], invitations: [] }
    // One after the other, as each name depends on how many rooms there are already.
    for (const boss of town.bosses) await makeRoom(boss, book, { below: () => 3 })
    return book
  },
  acts: {
    'makes a meeting room': {
      often: 1,
      by: ({ town }) => town.bosses,
      does: makeRoom,
    },
    'changes a room while somebody else does, too': {
      often: 1,
      by: book => bossesOf(standing(book)),
      async does(who, { town, rooms }, dice) {
        const room = dice.pick(standing({ rooms }).filter(({ company }) => company.boss === who))
        // What both had before them. It is taken before the book changes, and both saves send it.
        const opened = { name: room.name, containNumber: room.containNumber, position: '一层', deviceType: '1' }
        room.containNumber = 2 + dice.below(9)
        await town.need(
          who,
          () => meetingApi.putmeet(room.id, { ...opened, containNumber: room.containNumber, opened }),
          room.company,
        )
        // Cut to 8 characters before 改 is added, so a name stops growing at 9.
        room.name = `${room.name.slice(0, 8)}改`
        // Sends the old number of seats beside the new name. If 5 was opened and 8 saved
        // meanwhile, the room must keep 8, which holds() checks.
        await town.need(who, () => meetingApi.putmeet(room.id, { ...opened, name: room.name, opened }), room.company)
      },
    },
    'closes a room, or opens it again': {
      often: 1,
      by: book => bossesOf(standing(book)),
      async does(who, { town, rooms }, dice) {
        const room = dice.pick(standing({ rooms }).filter(({ company }) => company.boss === who))
        await town.need(
          who,
          () => (room.isOpen ? meetingApi.disablemeet : meetingApi.enablemeet)(room.id),
          room.company,
        )
        room.isOpen = !room.isOpen
      },
    },
    'deletes a room, or makes it anew': {
      often: 1,
      by: ({ rooms }) => bossesOf(rooms),
      async does(who, { town, rooms }, dice) {
        // Picks among all rooms, as those that are gone can be made anew.
        const room = dice.pick(rooms.filter(({ company }) => company.boss === who))
        const { name, containNumber, company, isGone } = room
        const body = { name, containNumber, position: '一层', deviceType: '1' }
        await town.need(who, () => (isGone ? meetingApi.createmeet(body) : meetingApi.delmeet(room.id)), company)
        // A deleted room counts as closed for the meetings still booked in it; made anew, it is
        // open. The id stays the same, so those meetings belong to it again.
        Object.assign(room, { isGone: !isGone, isOpen: !!isGone })
      },
    },
    'asks for a room': {
      often: 6,
      by: ({ town, rooms }) =>
        town
          .staff()
          .filter(({ company }) => standing({ rooms }).some(room => room.company === company))
          .map(({ person }) => person),
      async does(who, book, dice) {
        const { town, rooms, meetings } = book
        const room = dice.pick(standing({ rooms }).filter(({ company }) => town.placeOf(who, company)))
        // Often others wait for the same time.
        const rivals = town.waiting().flatMap(({ application }) => {
          const { wants } = application as Wish
          return wants?.room === room ? wants : []
        })
        // Taking over the wish of a waiting paper gives two people who want the same room at the
        // same time, so that one of them can lose it.
        const { day, span } = dice.pick([{ day: someDay(book, dice), span: someSpan(dice) }, ...rivals])
        const values = { meetingRoom: room.name, scheduleDate: day, scheduleTime: textOfSpan(span), pepoleCount: '2' }
        // Handed to town.apply() to put the meeting into the book. Whoever asked for the room
        // organizes the meeting and comes to it.
        const booked = () =>
          void meetings.push({
            id: 0,
            room,
            day,
            span,
            title: `${who.name}预定的会议室`,
            organizer: who,
            people: new Map([[who, 0]]),
            answers: new Map(),
          })
        const filed = await town.apply(who, room.company, 21, values, booked, undefined, { meetingRoomId: room.id })
        // Anything but an object is a refusal, and it is shown if the check fails.
        expect(typeof filed === 'object', String(filed)).toBe(
          room.isOpen && isFree(book, room, day, span) && startOf(day, span) > nowText(),
        )
        if (typeof filed !== 'object') return
        // isHindered is a function because the room can be closed or booked after the paper was
        // filed; the answer has to fit the moment it is asked for.
        Object.assign(filed, {
          until: bookedOn(day, span).meetingEndTime,
          wants: { room, day, span },
          isHindered: () => !room.isOpen || !isFree(book, room, day, span),
        })
        // Most get their answer before others want the room, too.
        if (dice.chance(30)) return
        expect(await town.decide(filed, room.company.boss, true)).toBe('')
        // Gets the id at once, so that the next acts can already pick this meeting.
        await note(book)
      },
    },
    'changes their meeting': {
      often: 15,
      by: book =>
        toCome(book)
          .filter(({ organizer }) => book.town.isHere(organizer))
          .map(({ organizer }) => organizer),
      async does(who, book, dice) {
        const { town } = book
        const meeting = dice.pick(toCome(book).filter(({ organizer }) => organizer === who))
        const { room, people, answers } = meeting
        // Taken before anybody calls off, like a form that was opened earlier.
        const opened = [...people.keys()]
        // May be somebody who is invited already, even the organizer; then nobody new is added.
        const guest = dice.pick(present(town, room.company))
        // One of them calls off while the form stands open.
        const [gone] = dice.chance(30)
          ? opened.filter(person => person !== who && person !== guest && town.isHere(person))
          : []
        if (gone) {
          await town.need(gone, () => meetingApi.deluserschedule(meeting.id), room.company)
          dropGuest(meeting, gone)
        }
        const stays = dice.chance(room.isOpen ? 30 : 70)
        const day = stays ? meeting.day : someDay(book, dice)
        const [span, title] = [stays ? meeting.span : someSpan(dice), `会议${dice.below(90)}`]
        // Still names whoever has just called off. With A and B opened, B gone and C as the guest,
        // the form sends A, B and C, yet the meeting must end up with A and C.
        const wanted = [...new Set([...opened, guest])]
        const location = dice.pick(['', '投影旁', '圆桌'])
        // Compared with what the page shows, which isn't the stored location if the room is
        // closed.
        const isSamePlace = location === placeOf(meeting)
        // A new place takes the meeting out of a closed room, or keeps it elsewhere; beside an
        // open room it is just a hint. Emptying the place brings the meeting back to its room.
        const isElsewhere = isSamePlace ? !!meeting.isElsewhere : (!!meeting.isElsewhere || !room.isOpen) && !!location
        const body = {
          title,
          location,
          partakeUserIds: wanted.map(({ id }) => id),
          opened: { partakeUserIds: opened.map(({ id }) => id) },
          ...bookedOn(day, span),
        }
        const { code, msg } = await town.ask(who, () => meetingApi.putschedule(meeting.id, body), room.company)
        // Everybody who hasn't declined needs a seat, including those who haven't answered.
        const coming = [...people].filter(([, status]) => status !== 2).length + (people.has(guest) ? 0 : 1)
        // Seats are checked when somebody new is added. With 5 seats and 5 not declined, a sixth
        // is refused, but saving with the same people works even if the room has become smaller.
        const fits = isElsewhere || people.has(guest) || coming <= room.containNumber
        const [start, before] = [startOf(day, span), startOf(meeting.day, meeting.span)]
        const isMoved = start !== before || span.to !== meeting.span.to
        // A new start has to lie ahead. If just the end changes, it is the end that has to, so a
        // meeting that is under way can still be made longer.
        const isLate = isMoved && (start === before ? bookedOn(day, span).meetingEndTime : start) <= nowText()
        // Coming back from elsewhere needs the room again even at the same time, because others
        // may have booked it meanwhile.
        const needsRoom = !isElsewhere && (isMoved || !!meeting.isElsewhere)
        // A closed room hinders a change of time, not of title or people.
        const isShut = !isElsewhere && isMoved && !room.isOpen
        const hasRoom = !isShut && (!needsRoom || isFree(book, room, day, span, meeting))
        // msg stands on both sides so that it shows when the check fails.
        expect([code === 0, msg]).toEqual([hasRoom && fits && !isLate, msg])
        if (code) return
        // Kept under the old time before the meeting changes, as the key is made from its day and
        // span.
        for (const [person, status] of people) answers.set(timeOf(person, meeting), status)
        // Who has said nothing to the new time is asked again. Somebody who declined at 600 has no
        // answer at 660, but has declined again if the meeting moves back to 600.
        const answerTo = (person: Person) => answers.get(timeOf(person, { day, span })) ?? 1
        for (const person of people.keys()) if (person !== who) people.set(person, answerTo(person))
        if (!people.has(guest)) people.set(guest, guest === who ? 0 : answerTo(guest))
        // An unchanged place leaves the stored location alone. For a closed room the page shows
        // nothing, and saving that must not wipe the 投影旁 that reappears once the room opens.
        Object.assign(meeting, { day, span, title, isElsewhere }, isSamePlace ? {} : { location })
      },
    },
    'answers, or calls off': {
      often: 9,
      by: book =>
        toCome(book).flatMap(({ people, organizer }) =>
          [...people.keys()].filter(person => person !== organizer && book.town.isHere(person)),
        ),
      async does(who, book, dice) {
        const meeting = dice.pick(toCome(book).filter(({ people, organizer }) => organizer !== who && people.has(who)))
        const { id, people, room, organizer, title } = meeting
        // Worked out before the call, as the old answer is overwritten below. Declining twice
        // tells the organizer nothing new.
        const isNews = people.get(who) !== 2 && !!book.town.placeOf(organizer, room.company)
        // The first three calls stand in the order of the statuses 0, 1 and 2, so the index is
        // also the new status; 3 takes the person off the list.
        const answer = dice.below(4)
        const ask = [
          meetingApi.acceptschedule,
          meetingApi.pendschedule,
          meetingApi.refuseschedule,
          meetingApi.deluserschedule,
        ][answer]
        await book.town.need(who, () => ask(id), room.company)
        // Declining and calling off both reach the organizer.
        if (answer > 1 && isNews)
          expect(lastTold(book.town.world.office, organizer, `不参加会议：${title}`), organizer.name).toBeTruthy()
        // Forgets earlier answers as well, so an invitation later on starts without one.
        if (answer === 3) dropGuest(meeting, who)
        else people.set(who, answer)
      },
    },
    'cancels their meeting': {
      often: 1,
      by: book =>
        toCome(book)
          .filter(({ organizer }) => book.town.isHere(organizer))
          .map(({ organizer }) => organizer),
      async does(who, book, dice) {
        const meeting = dice.pick(toCome(book).filter(({ organizer }) => organizer === who))
        await book.town.need(who, () => meetingApi.delschedule(meeting.id), meeting.room.company)
        drop(book.meetings, meeting)
      },
    },
    'invites to a meeting': {
      by: ({ town }) => town.staff().map(({ person }) => person),
      async does(who, { town, invitations }, dice) {
        const company = dice.pick(town.companiesOf(who))
        // Three draws, where doubles fall together, so one to three people, maybe with the inviter
        // among them.
        const people = [...new Set([0, 1, 2].map(() => dice.pick(present(town, company))))]
        // From tomorrow on, so the meeting isn't over when it is made.
        const day = dayAfter(town.today(), 1 + dice.below(9))
        const body = {
          meetingName: `碰头${dice.below(90)}`,
          meetingAddress: '大厅',
          startTime: readMoment(`${day} 09:00:00`).getTime(),
          endTime: readMoment(`${day} 10:00:00`).getTime(),
          userBaseVos: people.map(({ id }) => ({ id })),
          organizationId: company.id,
        }
        await town.need(who, () => meetingApi.addInvitation(body), company)
        // The newest comes first, so records[0] is the one just added.
        const { records } = await town.need(who, () => meetingApi.myInvitation({ organizationId: company.id }), company)
        invitations.push({
          id: Number(records[0].id),
          company,
          inviter: who,
          ends: `${day} 10:00:00`,
          isRevoked: false,
          people: new Map(people.map(person => [person, 0])),
        })
      },
    },
    'answers an invitation': {
      often: 6,
      by: book =>
        valid(book).flatMap(({ people }) =>
          [...people].filter(([person, answer]) => !answer && book.town.isHere(person)).map(([person]) => person),
        ),
      async does(who, book, dice) {
        // Each person answers an invitation once; those with a 1 or 2 aren't picked again.
        const { id, people, inviter } = dice.pick(valid(book).filter(({ people }) => people.get(who) === 0))
        const answer = 1 + dice.below(2)
        const ask = answer === 1 ? meetingApi.invitationPass : meetingApi.invitationRefuse
        await book.town.need(who, () => ask({ meetingInvitationId: id, reason: '出差' }))
        people.set(who, answer)
        // Whoever declines their own invitation isn't told about it.
        if (answer === 2 && inviter !== who)
          expect(lastTold(book.town.world.office, inviter, '无法参加会议'), inviter.name).toContain('原因：出差')
      },
    },
    'calls off what they invited to': {
      often: 1,
      by: book =>
        valid(book)
          .filter(({ inviter }) => book.town.isHere(inviter))
          .map(({ inviter }) => inviter),
      async does(who, book, dice) {
        const invitation = dice.pick(valid(book).filter(({ inviter }) => inviter === who))
        await book.town.need(who, () => meetingApi.invitationRevoke(invitation.id), invitation.company)
        // The entry stays in the book, so that holds() can check that the server has revoked it
        // too.
        invitation.isRevoked = true
      },
    },
  },

  always: checkApplicants,

  async holds(book) {
    // Ids come first, because settle() passes over meetings that have none.
    await note(book)
    await settle(book)
    const { town, rooms } = book
    const holding = valid(book)
    // Goes through revoked ones as well, which must have status 0; what people answered is
    // compared just for those that hold.
    for (const invitation of book.invitations.filter(({ ends }) => ends > nowText())) {
      const { id, company, inviter, ends, people } = invitation
      const { status, userBaseVos } = await town.need(company.boss, () => meetingApi.invitationDetail(id), company)
      const holds = holding.includes(invitation)
      expect(status, `whether ${inviter.name}'s meeting until ${ends} holds`).toBe(holds ? 1 : 0)
      if (!holds) continue
      const answers = new Map(userBaseVos.map(it => [it.id, it.invitationStatus]))
      for (const [person, answer] of people)
        expect(answers.get(person.id), `whether ${person.name} comes to ${inviter.name}'s meeting`).toBe(answer)
      // Looks for people without any company who are still on the server's list.
      const gone = town.people.filter(person => answers.has(person.id) && !town.companiesOf(person).length)
      expect(gone, `nobody waits for who has left`).toEqual([])
    }
    for (const company of town.companies) {
      const { records } = await town.need(company.boss, () => meetingApi.querymeet(all), company)
      // Neither side is sorted, so the order counts: rooms stand as they were first made, and one
      // made anew keeps its old position. An open room has status 0, a closed one 1.
      const told = standing({ rooms })
        .filter(room => room.company === company)
        .map(({ name, containNumber, isOpen }) => [name, containNumber, isOpen ? 0 : 1])
      expect(
        records.map(({ name, containNumber, status }) => [name, containNumber, status]),
        `rooms of ${company.name}`,
      ).toEqual(told)
    }
    for (const meeting of toCome(book)) {
      const { id, room, day, span, title, isElsewhere, organizer, people } = meeting
      for (const person of people.keys()) {
        // Who organizes it has made the last change.
        if (person === organizer) continue
        // The last message about this meeting must carry its present time and place, so a change
        // that wasn't passed on shows here.
        const said = lastTold(town.world.office, person, id)
        // What the room is called by now stands on the card below it.
        const where = [
          ...(room.isOpen && !isElsewhere ? [room.name.replace(/改+$/, '')] : []),
          ...(placeOf(meeting) ? [placeOf(meeting)] : []),
        ]
        // Compares one truth value for the time and one for each place; without a message none of
        // them is true.
        expect(
          [said?.includes(bookingTime(bookedOn(day, span))), ...where.map(it => !!said?.includes(it))],
          `${person.name} knows when and where ${title} is: ${said}`,
        ).toEqual([true, ...where.map(() => true)])
      }
      // The details are read as the organizer, so they have to be here.
      if (!town.isHere(organizer)) continue
      const found = await town.need(organizer, () => meetingApi.scheduledetail(id), room.company)
      expect(found, `${title} of ${organizer.name}`).toMatchObject({
        title,
        ...bookedOn(day, span),
        roomName: isElsewhere ? '' : room.isOpen ? room.name : `${room.name}（已停用）`,
        location: placeOf(meeting),
        ifSelfCreate: 1,
      })
      // The server gives the guests as JSON text. Both sides become lines of name and status and
      // are sorted, as their order doesn't matter.
      const answers = (JSON.parse(found!.partakeName) as { name: string; status: number }[]).map(
        ({ name, status }) => `${name} ${status}`,
      )
      expect(answers.sort(), `who comes to ${title}`).toEqual(
        [...people].map(([{ name }, status]) => `${name} ${status}`).sort(),
      )
    }
  },
}
