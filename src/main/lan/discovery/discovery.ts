import { randomUUID } from 'node:crypto';
import { createSocket, type RemoteInfo, type Socket } from 'node:dgram';
import { EventEmitter } from 'node:events';
import { networkInterfaces } from 'node:os';
import { debuglog } from 'node:util';
import { type Fields, fields, isId, parsedJson } from '../../../shared/fields.ts';
import { nameAsSeen, type PeerInfo, type PublicIdentity } from '../../../shared/people.ts';
import { DAY_MS, MINUTE_MS } from '../../../shared/units.ts';
import { type Address, ownAddresses } from '../connection/addresses.ts';
import { isForeignDevice } from '../ids.ts';
import { DISCOVERY_PORT, PROTO_V } from '../protocol.ts';

const debug = debuglog('lan');

const HELLO_INTERVAL = 5_000;
const OFFLINE_AFTER = 16_000;
const OFFLINE_CHECK_MS = 4_000;
/** A sweep never leaves as one burst that would congest the network. */
const SWEEP_STEP_MS = 12;
/** Who wasn't here for so long has another computer by now. */
const SOUGHT_MS = 30 * DAY_MS;
/** The goodbye has to leave before the socket closes. */
const CLOSE_DELAY_MS = 150;
/** Far more than an office has and a device says; whoever makes up devices can't fill the memory with them. */
const MAX_PEERS = 10_000;
const MAX_DATAGRAM = 8_192;
/** New devices in a minute: an office that arrives in the morning, and a terminal server with its users. */
const MAX_NEW = 2_000;
const MAX_NEW_OF_ONE = 100;
/** Addresses at a time at which connected devices are said to be. */
const MAX_ASKED = 20;
const VISIBLE = ['name', 'ip', 'chatPort', 'filePort', 'avatarHash', 'bday', 'caps'] as const;

type DatagramType = 'HELLO' | 'HELLO_ACK' | 'BYE';

interface DiscoveryDeps {
  getSelf: () => PublicIdentity;
  /** Whether this is the id of a group held here: no device may use it. */
  isGroup: (id: string) => boolean;
  /** Whether a device has proved who it is before. */
  isProven?: (id: string) => boolean;
  /** Where a device has an open connection from, on which it has proved who it is. */
  addressOf?: (id: string) => string | undefined;
  /** Whether a device proves who it is at another address. */
  isAt?: (id: string, address: Address) => Promise<boolean>;
  /** Another computer announces itself as this device. */
  onTwin?: (address: Address) => void;
  chatPort: number;
  filePort: number;
  /** Capability bits, such as `CAP_SHARE`. */
  caps?: number;
  now?: () => number;
  /** The port that every device binds and sends to. */
  port?: number;
  interfaces?: typeof networkInterfaces;
}

/** Finds the other devices of the network; `peer` tells of each visible change, with a copy of the record. */
export class Discovery extends EventEmitter<{ peer: [peer: PeerInfo] }> {
  /** Every device heard from since the start. */
  readonly peers = new Map<string, PeerInfo>();
  /** False while another program keeps the port to itself. */
  isListening = false;
  readonly #deps: Required<DiscoveryDeps>;
  /** How many new devices each address has brought in this minute. */
  readonly #arrivals = { since: 0, count: 0, byAddress: new Map<string, number>() };
  /** Where devices are that are connected from elsewhere: they stand in two networks, or have just moved. */
  readonly #alsoAt = new Set<string>();
  /** Where they are being asked. */
  readonly #asked = new Set<string>();
  readonly #timers = new Set<NodeJS.Timeout>();
  /** Tells its own echo, which comes back over other cards and networks, from another computer. */
  readonly #run = randomUUID();
  #socket: Socket | null = null;
  /** To each HELLO, until this device announces itself again: its name may have changed. */
  #answer: Buffer | undefined;
  /** The last one of the socket: each is told once, and not with every attempt. */
  #fault = '';

  constructor(deps: DiscoveryDeps) {
    super();
    this.#deps = {
      isProven: () => false,
      addressOf: () => undefined,
      isAt: async () => false,
      onTwin: () => {},
      caps: 0,
      now: Date.now,
      port: DISCOVERY_PORT,
      interfaces: networkInterfaces,
      ...deps,
    };
  }

  start(): void {
    this.#listen();
    this.#timers.add(setInterval(() => this.#announce(), HELLO_INTERVAL));
    this.#timers.add(setInterval(() => this.checkOffline(), OFFLINE_CHECK_MS));
  }

  /**
   * Where the port is taken, a free one does until the next attempt: others don't send to it by themselves, but whoever
   * is greeted from there answers there.
   */
  #listen(): void {
    this.#socket?.close();
    // Shared, so that a second profile on this computer can listen too.
    const socket = createSocket({ type: 'udp4', reuseAddr: true });
    this.#socket = socket;
    const greet = () => {
      socket.setBroadcast(true);
      this.sendHello('HELLO');
    };
    socket.once('error', () => this.isListening || socket.bind(0, greet));
    socket.on('error', ({ message }) => {
      if (message !== this.#fault) console.error('[discovery] lỗi socket:', message);
      this.#fault = message;
      this.isListening = false; // the system hands over nothing more, so the next announcement listens anew
    });
    socket.on('message', (datagram, source) => {
      try {
        this.onMessage(datagram, source);
      } catch (error) {
        // Costs one report; the device announces itself again.
        console.error('[discovery] lỗi xử lý gói tin:', error);
      }
    });
    socket.bind(this.#deps.port, () => {
      this.isListening = true;
      console.log(`[discovery] lắng nghe UDP :${socket.address().port}, chat TCP :${this.#deps.chatPort}`);
      greet();
    });
  }

  /** Says goodbye; settles when the socket is closed. */
  async stop(): Promise<void> {
    for (const timer of this.#timers) clearTimeout(timer);
    this.#timers.clear();
    const socket = this.#socket;
    if (!socket) return;
    this.sendHello('BYE');
    this.#socket = null;
    await new Promise<void>(closed => setTimeout(() => socket.close(closed), CLOSE_DELAY_MS));
  }

  /** Tells everyone, and asks those directly whom no broadcast seems to reach: Wi-Fi loses many, some routers all. */
  #announce(): void {
    if (this.#fault && !this.isListening) this.#listen();
    else this.sendHello('HELLO');
    const silentSince = this.#deps.now() - 1.5 * HELLO_INTERVAL;
    for (const { ip, online, lastSeen } of this.peers.values())
      if (online && lastSeen < silentSince) this.sendHello('HELLO', ip);
  }

  getPeer(deviceId: string): PeerInfo | undefined {
    return this.peers.get(deviceId);
  }

  /** It comes back with its next announcement. */
  forget(deviceId: string): void {
    this.peers.delete(deviceId);
  }

  /** A device spoke on another channel. One that was taken for gone is asked to announce itself. */
  heard(deviceId: string): void {
    const peer = this.peers.get(deviceId);
    if (peer?.online) peer.lastSeen = this.#deps.now();
    else if (peer) this.probe(peer.ip);
  }

  /** Announces this device to one address, for networks that block broadcasts. */
  probe(ip: string): void {
    this.sendHello('HELLO', ip);
  }

  /** Announces this device to every address around it; answers how many there are. */
  sweep(): number {
    if (!this.#socket) return 0;
    const targets = new Set<string>();
    for (const { address, broadcast } of this.#addresses()) {
      const range = address.slice(0, address.lastIndexOf('.'));
      for (let host = 1; host < 255; host++) {
        const target = `${range}.${host}`;
        if (target !== address && target !== broadcast) targets.add(target);
      }
    }
    this.#greet(targets);
    return targets.size;
  }

  /**
   * Asks for colleagues who are away where they were last. No broadcast reaches another part of the network, so those
   * who were found there once would be lost with each start and each outage.
   */
  lookFor(known: readonly Pick<PeerInfo, 'deviceId' | 'ip' | 'lastSeen'>[]): void {
    const since = this.#deps.now() - SOUGHT_MS;
    const away = known.filter(
      ({ deviceId, lastSeen }) => lastSeen > since && !this.peers.get(deviceId)?.online,
    );
    this.#greet(new Set(away.map(({ ip }) => ip)));
  }

  #greet(targets: Set<string>): void {
    const hello = this.packet('HELLO');
    for (const [i, target] of [...targets].entries()) {
      const timer = setTimeout(() => {
        this.#timers.delete(timer);
        this.#send(hello, target);
      }, i * SWEEP_STEP_MS);
      this.#timers.add(timer);
    }
  }

  /** The datagram of this device, with its name, picture and birthday as they are now. */
  packet(type: DatagramType): Buffer {
    const { getSelf, chatPort, filePort, caps } = this.#deps;
    const { deviceId, name, avatarHash, bday } = getSelf();
    return Buffer.from(
      JSON.stringify({
        v: PROTO_V,
        type,
        deviceId,
        name,
        chatPort,
        filePort,
        avatarHash,
        bday,
        caps: caps || undefined,
        run: type === 'HELLO' ? this.#run : undefined,
      }),
    );
  }

  broadcastAddrs(): string[] {
    return [...new Set(['255.255.255.255', ...this.#addresses().map(({ broadcast }) => broadcast)])];
  }

  /** Sends to one address, or to everyone who can hear it. */
  sendHello(type: DatagramType, ip?: string): void {
    this.#answer = undefined;
    const datagram = this.packet(type);
    for (const address of ip ? [ip] : this.broadcastAddrs()) this.#send(datagram, address);
  }

  onMessage(datagram: Buffer, source: Pick<RemoteInfo, 'address' | 'port'>): void {
    const received = parse(datagram);
    const { type, deviceId } = received;
    const { getSelf, isGroup, isProven, addressOf } = this.#deps;
    if (!isForeignDevice(deviceId, { ownId: getSelf().deviceId, isGroup })) {
      if (deviceId === getSelf().deviceId) this.#hearOwn(received, source.address);
      else debug('skipped a datagram of %s', source.address);
      return;
    }
    const known = this.peers.get(deviceId);
    // Anybody can say goodbye in a colleague's name, and end their call.
    if (type === 'BYE' && known && (addressOf(deviceId) ?? source.address) === source.address)
      this.#markOffline(known);
    if (type !== 'HELLO' && type !== 'HELLO_ACK') return;
    const peer = this.#read(deviceId, received, source.address);
    if (!peer || (!known && !isProven(deviceId) && !this.#mayJoin(source.address))) {
      debug('skipped %s of %s at %s', type, deviceId, source.address);
      return;
    }
    // Whoever passes calls on to a colleague seems to be them, too, so from there only the address counts.
    if (known?.online && (addressOf(deviceId) ?? peer.ip) !== peer.ip) {
      const { name, avatarHash, bday, caps } = known;
      Object.assign(peer, { name, avatarHash, bday, caps });
    }
    const isNews = !known?.online || VISIBLE.some(field => peer[field] !== known[field]);
    if (known && isNews && !this.#isSeenAt(peer)) {
      if (known.online) known.lastSeen = peer.lastSeen;
      void this.#ask(peer, () => this.onMessage(datagram, source));
      return;
    }
    this.peers.set(deviceId, peer);
    if (isNews) this.emit('peer', { ...peer });
    // Both know each other now, without waiting for the next announcement.
    if (type !== 'HELLO') return;
    this.#answer ??= this.packet('HELLO_ACK');
    this.#send(this.#answer, source.address, source.port);
  }

  /**
   * Anybody can announce a connected colleague with another name and address, and nobody could fetch a file from them.
   * But one who is new may be connected in name only: somebody else was quicker, and would keep them out of the list.
   */
  #isSeenAt(peer: PeerInfo): boolean {
    const address = this.#deps.addressOf(peer.deviceId) ?? peer.ip;
    return address === peer.ip || this.#alsoAt.has(placeOf(peer));
  }

  async #ask(peer: PeerInfo, goOn: () => void): Promise<void> {
    const place = placeOf(peer);
    if (this.#asked.has(place) || this.#asked.size >= MAX_ASKED) return;
    this.#asked.add(place);
    const isThere = await this.#deps.isAt(peer.deviceId, peer);
    this.#asked.delete(place);
    if (!isThere || !this.#socket) return;
    this.#alsoAt.add(place);
    goOn();
  }

  /** Older versions don't say which start of the program they come from. */
  #hearOwn({ run, chatPort }: Fields, ip: string): void {
    if (!isId(run) || run === this.#run || typeof chatPort !== 'number') return;
    if (ownAddresses(this.#deps.interfaces).some(({ address }) => address === ip)) return;
    this.#deps.onTwin({ ip, chatPort });
  }

  /** Whoever makes up devices mostly has one address for all of them. */
  #mayJoin(address: string): boolean {
    const now = this.#deps.now();
    const arrivals = this.#arrivals;
    if (Math.abs(now - arrivals.since) >= MINUTE_MS) {
      Object.assign(arrivals, { since: now, count: 0 });
      arrivals.byAddress.clear();
    }
    const ofOne = arrivals.byAddress.get(address) ?? 0;
    if (this.peers.size >= MAX_PEERS || arrivals.count >= MAX_NEW || ofOne >= MAX_NEW_OF_ONE) return false;
    arrivals.count++;
    arrivals.byAddress.set(address, ofOne + 1);
    return true;
  }

  checkOffline(): void {
    const now = this.#deps.now();
    for (const peer of this.peers.values()) {
      // After the clock was set back, nobody would be missed until it has caught up.
      peer.lastSeen = Math.min(peer.lastSeen, now);
      if (peer.lastSeen < now - OFFLINE_AFTER) this.#markOffline(peer);
    }
  }

  #markOffline(peer: PeerInfo): void {
    if (!peer.online) return;
    peer.online = false;
    this.emit('peer', { ...peer });
  }

  /** Absent fields are there as undefined, so that a birthday taken back also leaves the store. */
  #read(deviceId: string, received: Fields, ip: string): PeerInfo | null {
    const { name, chatPort, filePort, avatarHash, bday, caps } = received;
    if (typeof chatPort !== 'number' || typeof name !== 'string') return null;
    return {
      deviceId,
      name: nameAsSeen(name),
      ip,
      chatPort,
      filePort: typeof filePort === 'number' ? filePort : undefined,
      avatarHash: isId(avatarHash) ? avatarHash : undefined,
      bday: isId(bday) ? bday : undefined,
      caps:
        Number.isInteger(caps) && (caps as number) >= 0 && (caps as number) <= 0xffff
          ? (caps as number)
          : undefined,
      online: true,
      lastSeen: this.#deps.now(),
    };
  }

  /** The own IPv4 addresses on real networks, each with the address that reaches everyone there. */
  #addresses(): { address: string; broadcast: string }[] {
    return ownAddresses(this.#deps.interfaces).map(({ address, netmask }) => {
      const mask = netmask.split('.').map(Number);
      const broadcast = address.split('.').map((octet, i) => Number(octet) | (~mask[i]! & 255));
      return { address, broadcast: broadcast.join('.') };
    });
  }

  #send(datagram: Buffer, address: string, port = this.#deps.port): void {
    try {
      // A network that is down or an address that leads nowhere: the next announcement tries again.
      this.#socket?.send(datagram, port, address, () => {});
    } catch {
      // A forged datagram can name port 0 as its source. There is nobody to answer.
    }
  }
}

const placeOf = ({ deviceId, ip, chatPort }: PeerInfo) => `${deviceId} ${ip}:${chatPort}`;

/** Empty for what isn't one of ours; the caller says that it was skipped. */
const parse = (datagram: Buffer): Fields =>
  datagram.length > MAX_DATAGRAM ? {} : fields(parsedJson(datagram.toString()));
