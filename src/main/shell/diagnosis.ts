import type { DiagnosisItem } from '../../shared/bridge/shell.ts';
import type { PeerInfo } from '../../shared/people.ts';
import type { Chat } from '../lan/chat.ts';
import { ownAddresses } from '../lan/connection/addresses.ts';
import type { Discovery } from '../lan/discovery/discovery.ts';
import { askProgram } from '../programs.ts';
import type { Store } from '../store/store.ts';
import type { Translate } from './localizer.ts';

interface Commands {
  firewall: string[] | null;
  gateway: string[];
  gatewayIn: (output: string) => string | undefined;
  ping: string[];
}
const WINDOWS: Commands = {
  firewall: ['netsh', 'advfirewall', 'firewall', 'show', 'rule', 'name=Talvero'],
  gateway: [
    'powershell',
    '-NoProfile',
    '-Command',
    "(Get-NetRoute -DestinationPrefix '0.0.0.0/0' -ErrorAction SilentlyContinue | Select-Object -First 1).NextHop",
  ],
  gatewayIn: output => output.trim(),
  ping: ['ping', '-n', '1', '-w', '1000'],
};
const LINUX: Commands = {
  firewall: null,
  gateway: ['ip', '-4', 'route', 'show', 'default'],
  gatewayIn: output => / via (\S+)/.exec(output)?.[1],
  ping: ['ping', '-c', '1', '-W', '1'],
};

/** Of the devices that are online, yet not connected, so many are called. If this computer stands apart, none can be reached. */
const MAX_CALLED = 20;
const MAX_NAMED = 3;

/** Why does no other device show up, or answer? Always seven rows; takes at most about 7 seconds. */
export async function diagnose(deps: {
  t: Translate;
  chatPort: number;
  filePort: number;
  store: Pick<Store, 'getPeers'>;
  discovery: Pick<Discovery, 'peers' | 'isListening'>;
  chat: Pick<Chat, 'addressOf' | 'isReached'>;
  localIPs?: string[];
  system?: NodeJS.Platform;
  run?: typeof askProgram;
}): Promise<DiagnosisItem[]> {
  const { t, store, discovery, chat, system = process.platform, run = askProgram } = deps;
  const ports = { chatPort: deps.chatPort, filePort: deps.filePort };
  const localIPs = deps.localIPs ?? ownAddresses().map(({ address }) => address);
  const commands = system === 'win32' ? WINDOWS : LINUX;
  const ask = ([file, ...args]: string[], timeoutMs: number) => run(file!, args, timeoutMs);

  /** Announcements also come from a computer whose address leads nowhere here. */
  async function peers(): Promise<DiagnosisItem> {
    const label = t('diag.peers.label');
    const online = [...discovery.peers.values()].filter(peer => peer.online);
    if (!online.length) return { label, ok: null, detail: t('diag.peers.detailNone') };
    const called = online.filter(({ deviceId }) => !chat.addressOf(deviceId)).slice(0, MAX_CALLED);
    const answers = await Promise.all(called.map(chat.isReached));
    const silent = called.filter((_, i) => !answers[i]);
    if (silent.length)
      return { label, ok: false, detail: t('diag.peers.detailSilent', { names: named(silent) }) };
    const total = new Set([...store.getPeers().map(peer => peer.deviceId), ...discovery.peers.keys()]).size;
    return { label, ok: true, detail: t('diag.peers.detailOnline', { online: online.length, total }) };
  }

  async function firewall(): Promise<DiagnosisItem> {
    const label = t('diag.firewall.label');
    const rules = commands.firewall && (await ask(commands.firewall, 4_000));
    if (rules === null) return { label, ok: null, detail: t('diag.firewall.detailUnknown', ports) };
    const found = /talvero/i.test(rules) && !/no rules match|không có quy tắc/i.test(rules);
    return {
      label,
      ok: found || null,
      detail: t(found ? 'diag.firewall.detailOk' : 'diag.firewall.detailFail'),
    };
  }

  async function gateway(): Promise<DiagnosisItem> {
    const gw = commands.gatewayIn((await ask(commands.gateway, 4_000)) ?? '');
    if (!gw || !/^\d+\.\d+\.\d+\.\d+$/.test(gw))
      return { label: t('diag.gateway.label'), ok: null, detail: t('diag.gateway.detail') };
    const label = t('diag.ping.label', { gw });
    const reply = await ask([...commands.ping, gw], 3_000);
    if (reply === null) return { label, ok: null, detail: t('diag.ping.detailUnknown') };
    const answered = /ttl=/i.test(reply);
    return { label, ok: answered, detail: t(answered ? 'diag.ping.detailOk' : 'diag.ping.detailFail') };
  }

  return Promise.all([
    {
      label: t('diag.lan.label'),
      ok: localIPs.length > 0,
      detail: localIPs.length
        ? t('diag.lan.detailOk', { ips: localIPs.join(', ') })
        : t('diag.lan.detailFail'),
    },
    {
      label: t('diag.ports.label'),
      ok: discovery.isListening,
      detail: discovery.isListening ? t('diag.ports.detail', ports) : t('diag.ports.detailFail'),
    },
    { label: t('diag.tls.label'), ok: true, detail: t('diag.tls.detail') },
    peers(),
    firewall(),
    gateway(),
    { label: t('diag.apIsolation.label'), ok: null, detail: t('diag.apIsolation.detail') },
  ]);
}

const named = (peers: PeerInfo[]): string =>
  peers
    .slice(0, MAX_NAMED)
    .map(({ name, ip }) => `${name} (${ip})`)
    .join(', ') + (peers.length > MAX_NAMED ? '…' : '');
