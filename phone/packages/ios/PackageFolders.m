#import "PackageFolders.h"

#include <limits.h>
#include <stdlib.h>
#include <sys/stat.h>

static const NSUInteger SAMPLE_SIZE = 65536;
static NSString *const ASSETS = @"assets/";

@implementation PackageAnswer

@synthesize status = _status, headers = _headers, file = _file, start = _start, length = _length;

@end

/** The place behind all links, or nothing where nothing is. */
static NSString *RealPath(NSString *path)
{
    char real[PATH_MAX];

    return realpath(path.fileSystemRepresentation, real) ? [NSString stringWithUTF8String:real] : nil;
}

static BOOL IsBelow(NSString *path, NSString *folder)
{
    return folder && [path hasPrefix:[folder stringByAppendingString:@"/"]];
}

/** Nothing when it is no file. */
static NSNumber *SizeOf(NSString *path)
{
    struct stat about;
    BOOL isFile = path && stat(path.fileSystemRepresentation, &about) == 0 && S_ISREG(about.st_mode);

    return isFile ? @((unsigned long long)about.st_size) : nil;
}

/** The names in the path of an address. None of them may lead to another folder. */
static NSArray<NSString *> *NamesIn(NSString *path)
{
    NSMutableArray<NSString *> *names = [NSMutableArray array];
    for (NSString *part in [[path substringFromIndex:1] componentsSeparatedByString:@"/"]) {
        // What isn't encoded stays as it is, such as "100%.png".
        NSString *name = [part stringByRemovingPercentEncoding] ?: part;
        if (!name.length || [name isEqualToString:@"."] || [name isEqualToString:@".."] ||
            [name rangeOfString:@"/"].length || [part rangeOfString:@"%00"].length) {
            return nil;
        }
        [names addObject:name];
    }

    return names;
}

/** What web views refuse to run or to show under another type. */
static NSString *TypeOf(NSString *path)
{
    static NSDictionary<NSString *, NSString *> *types;
    if (!types) {
        types = [@{
            @"html": @"text/html", @"htm": @"text/html", @"css": @"text/css", @"js": @"text/javascript",
            @"mjs": @"text/javascript", @"json": @"application/json", @"map": @"application/json",
            @"wasm": @"application/wasm", @"xml": @"application/xml", @"xsd": @"application/xml",
            @"dtd": @"application/xml", @"xhtml": @"application/xhtml+xml", @"txt": @"text/plain",
            @"vtt": @"text/vtt", @"svg": @"image/svg+xml", @"png": @"image/png", @"jpg": @"image/jpeg",
            @"jpeg": @"image/jpeg", @"gif": @"image/gif", @"webp": @"image/webp", @"avif": @"image/avif",
            @"woff": @"font/woff", @"woff2": @"font/woff2", @"ttf": @"font/ttf", @"otf": @"font/otf",
            @"mp4": @"video/mp4", @"m4v": @"video/mp4", @"webm": @"video/webm", @"mov": @"video/quicktime",
            @"mp3": @"audio/mpeg", @"m4a": @"audio/mp4", @"ogg": @"audio/ogg", @"oga": @"audio/ogg",
            @"wav": @"audio/wav", @"pdf": @"application/pdf",
        } copy];
    }

    return [types objectForKey:path.pathExtension.lowercaseString] ?: @"application/octet-stream";
}

/** Old pages in other encodings say it themselves. */
static BOOL IsUtf8(NSString *path)
{
    NSFileHandle *file = [NSFileHandle fileHandleForReadingAtPath:path];
    NSData *sample = [file readDataOfLength:SAMPLE_SIZE];
    [file closeFile];
    // The sample may end in the middle of a letter.
    for (NSUInteger cut = 0; cut < 4 && cut <= sample.length; cut++) {
        NSData *start = [sample subdataWithRange:NSMakeRange(0, sample.length - cut)];
        NSString *text = [[NSString alloc] initWithData:start encoding:NSUTF8StringEncoding];
        if (text) {
            return YES;
        }
        if (sample.length < SAMPLE_SIZE) {
            return NO;
        }
    }

    return NO;
}

@implementation PackageFolders

- (instancetype)initWithStorage:(NSString *)storage own:(NSString *)own application:(NSString *)application
{
    self = [super init];
    if (self) {
        _storage = [storage copy];
        _own = [RealPath(own) copy];
        _application = [application copy];
        _packages = [[NSMutableDictionary alloc] init];
    }

    return self;
}

- (BOOL)openHost:(NSString *)host name:(NSString *)name folders:(NSDictionary<NSString *, NSString *> *)folders
{
    for (NSString *path in folders.allValues) {
        if (![path hasPrefix:ASSETS] && ![self placeOf:path]) {
            return NO;
        }
    }
    [_packages setObject:folders forKey:[NSString stringWithFormat:@"%@/%@", host, name]];

    return YES;
}

/** Nothing when it lies elsewhere. */
- (NSString *)placeOf:(NSString *)path
{
    NSString *storage = RealPath(_storage);
    NSString *place = RealPath([storage stringByAppendingPathComponent:path]);

    return IsBelow(place, storage) ? place : nil;
}

- (PackageAnswer *)answerHost:(NSString *)host path:(NSString *)path range:(NSString *)range
{
    NSArray<NSString *> *names = host && path.length ? NamesIn(path) : nil;
    BOOL isInPackage = names.count > 2 && [names.firstObject isEqualToString:@"package"];
    NSString *file = nil;
    if (isInPackage) {
        NSString *package = [NSString stringWithFormat:@"%@/%@", host, [names objectAtIndex:1]];
        NSString *below = [[names subarrayWithRange:NSMakeRange(2, names.count - 2)] componentsJoinedByString:@"/"];
        file = [self fileAt:below in:[_packages objectForKey:package]];
    } else if (names.count) {
        NSString *own = [_own stringByAppendingPathComponent:@"packages"];
        file = RealPath([own stringByAppendingPathComponent:[names componentsJoinedByString:@"/"]]);
        file = IsBelow(file, own) ? file : nil;
    }

    return [self answerFile:file range:range ancestors:isInPackage ? @"'self' " : @""];
}

/** In the folder with the longest name that fits. */
- (NSString *)fileAt:(NSString *)path in:(NSDictionary<NSString *, NSString *> *)folders
{
    NSString *name = nil;
    for (NSString *one in folders) {
        BOOL fits = !one.length || [path hasPrefix:[one stringByAppendingString:@"/"]];
        name = fits && (!name || one.length > name.length) ? one : name;
    }
    if (!name) {
        return nil;
    }
    NSString *folder = [folders objectForKey:name];
    NSString *below = name.length ? [path substringFromIndex:name.length + 1] : path;
    NSString *asset = RealPath([_own stringByAppendingPathComponent:folder]);
    NSString *place = [folder hasPrefix:ASSETS] ? asset : [self placeOf:folder];
    BOOL isSingle = SizeOf(place) != nil;
    // Also a link in the package leads nowhere else.
    NSString *file = RealPath([isSingle ? place.stringByDeletingLastPathComponent : place stringByAppendingPathComponent:below]);

    return (isSingle ? [file isEqualToString:place] : IsBelow(file, place)) ? file : nil;
}

- (PackageAnswer *)answerFile:(NSString *)file range:(NSString *)range ancestors:(NSString *)ancestors
{
    PackageAnswer *answer = [[PackageAnswer alloc] init];
    NSNumber *found = SizeOf(file);
    if (!found) {
        answer.status = 404;
        answer.headers = @{@"Content-Type": @"text/plain", @"Content-Length": @"0"};

        return answer;
    }

    unsigned long long size = found.unsignedLongLongValue, start = 0, end = size;
    NSString *type = TypeOf(file);
    if ([type rangeOfString:@"^text/|javascript|json|xml" options:NSRegularExpressionSearch].length && IsUtf8(file)) {
        type = [type stringByAppendingString:@"; charset=utf-8"];
    }
    // As a page from https, which loads nothing from http. The application's own address, with all its files, is neither.
    NSString *policy = [NSString stringWithFormat:
        @"default-src 'self' 'unsafe-inline' 'unsafe-eval' data: blob: https: wss:; frame-ancestors %@%@",
        ancestors, _application];
    NSMutableDictionary<NSString *, NSString *> *headers = [@{
        @"Accept-Ranges": @"bytes",
        @"Cache-Control": @"no-cache",
        @"Content-Security-Policy": policy,
        @"Content-Type": type,
        @"Origin-Agent-Cluster": @"?1",
        @"Permissions-Policy": @"unload=(self)",
        @"X-Content-Type-Options": @"nosniff",
    } mutableCopy];

    answer.status = 200;
    if ([range rangeOfString:@"^bytes=(\\d{1,18}-\\d{0,18}|-\\d{1,18})$" options:NSRegularExpressionSearch].length) {
        NSArray<NSString *> *ends = [[range substringFromIndex:6] componentsSeparatedByString:@"-"];
        NSString *from = ends.firstObject, *to = ends.lastObject;
        unsigned long long last = (unsigned long long)to.longLongValue;
        if (from.length) {
            start = (unsigned long long)from.longLongValue;
            end = to.length ? MIN(size, last + 1) : size;
        } else {
            start = size - MIN(size, last);
        }
        answer.status = start < end ? 206 : 416;
        NSString *part = start < end ? [NSString stringWithFormat:@"%llu-%llu", start, end - 1] : @"*";
        [headers setObject:[NSString stringWithFormat:@"bytes %@/%llu", part, size] forKey:@"Content-Range"];
    }
    answer.file = file;
    answer.start = start;
    answer.length = start < end ? end - start : 0;
    [headers setObject:[NSString stringWithFormat:@"%llu", answer.length] forKey:@"Content-Length"];
    answer.headers = headers;

    return answer;
}

@end
