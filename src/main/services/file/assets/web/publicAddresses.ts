/**
 * Blocks requests to this computer, its network and reserved address ranges. It is used for URLs that come from other
 * people.
 */
import { BlockList, isIP } from 'node:net';

const BLOCKED_IPV4 = [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.0.2.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '198.51.100.0/24',
  '203.0.113.0/24',
  '224.0.0.0/3',
];
const BLOCKED_IPV6 = [
  '::/96',
  '64:ff9b:1::/48', // This range is translated to IPv4 by rules of the local network.
  '2001:db8::/32',
  'fc00::/7',
  'fe80::/10',
  'fec0::/10',
  'ff00::/8',
];

const blocked = { 4: new BlockList(), 6: new BlockList() };

for (const subnet of BLOCKED_IPV4) {
  const [network = '', prefix] = subnet.split('/');
  const [a = 0, b = 0, c = 0, d = 0] = network.split('.').map(Number);
  const words = `${(a * 256 + b).toString(16)}:${(c * 256 + d).toString(16)}`;
  block(4, network, Number(prefix));
  // Also block the same range in its IPv6 forms: IPv4-mapped, 6to4 and NAT64.
  block(6, `::ffff:${words}`, 96 + Number(prefix));
  block(6, `2002:${words}::`, 16 + Number(prefix));
  block(6, `64:ff9b::${words}`, 96 + Number(prefix));
}
for (const subnet of BLOCKED_IPV6) {
  const [network = '', prefix] = subnet.split('/');
  block(6, network, Number(prefix));
}

/** Returns true also for invalid addresses. */
export function isBlockedIp(address: string): boolean {
  const [bare = ''] = String(address).split('%');
  const family = isIP(bare);
  if (family !== 4 && family !== 6) return true;
  return blocked[family].check(bare, `ipv${family}`);
}

function block(family: 4 | 6, network: string, prefix: number): void {
  blocked[family].addSubnet(network, prefix, `ipv${family}`);
}
